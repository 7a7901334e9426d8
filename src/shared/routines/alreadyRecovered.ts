/** The window knows this answer by its words, and shows what is left instead of an error. */
export const alreadyRecovered = 'This work has already recovered. Refresh the issue list.'
