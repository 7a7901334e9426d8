// Before the first paint, which would flash in other colours; a module runs too late for that.
Object.assign(document.documentElement.dataset, JSON.parse(localStorage.getItem('tav.look')))
