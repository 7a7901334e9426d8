/** Names the user data folder too: what is being developed must not touch the data of the installed one. */
export const applicationName = (isPackaged: boolean) =>
  isPackaged ? 'Tavrin' : 'Tavrin Development'
