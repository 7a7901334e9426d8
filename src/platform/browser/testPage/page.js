// Lets a test run code with the page's own rights.
window.tav.onRun(async ({ id, code }) => {
  // biome-ignore lint/security/noGlobalEval: the tests write the code
  const answer = await new Promise((resolve) => resolve(eval(code))).then(
    (value) => ({ id, value }),
    (error) => ({ id, failure: String(error) }),
  )
  window.tav.invoke('ran', answer)
})
