import { AppRoutes } from '../state/AppRoutes.ts'

/** Begins the first review, on whatever page it stands in the address. */
export const startsPreparation = (query: URLSearchParams) => query.get('setupPreparing') === 'start'

export const startPreparationUrl = `${AppRoutes.today}?view=overview&setupPreparing=start`
