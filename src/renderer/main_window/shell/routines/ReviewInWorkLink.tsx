import { PageLink } from '../elements/PageLink.tsx'
import { AppRoutes } from '../state/AppRoutes.ts'

interface Props {
  /** What has happened. */
  label: string
  /** Where Work shows it. */
  target?: string
}

/** One line on something that Work has more to say about. */
export function ReviewInWorkLink({ label, target = `${AppRoutes.work}?tab=attention` }: Props) {
  return (
    <span role="status">
      {label} <PageLink to={target}>Review in Work</PageLink>
    </span>
  )
}
