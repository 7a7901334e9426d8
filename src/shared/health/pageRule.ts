/** Finds that Now.md is out of date, which it is after nearly every change of the memory. */
export const pageRule = 'memory.now.drift'
