import { useEffect, useEffectEvent, useRef } from 'react'
import { useLocation, useNavigate } from 'react-router'
import type { SetupJourney } from '../../../../shared/records/setupJourney.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { AppRoutes } from '../state/AppRoutes.ts'
import { setSetupJourney, useSetupJourney } from '../state/setupJourney.ts'
import { startsPreparation } from './startPreparationUrl.ts'

function beginsWithSetup({ lifecycle, initialAnchor, dismissedAt }: SetupJourney) {
  return (lifecycle === 'active' || lifecycle === 'ready') && !initialAnchor && !dismissedAt
}

/** Before the first page of a new workspace is drawn, which would only flash up. */
export async function openSetupFirst() {
  try {
    const journey = await BridgeClient.setupState()
    setSetupJourney(journey)
    if (beginsWithSetup(journey)) history.replaceState(null, '', AppRoutes.setup)
  } catch {
    // The pages ask again, and lead there a moment later.
  }
}

/** Takes whoever has a new workspace to the set-up, once, and notes when they leave it. */
export function useSetupRoutes() {
  const navigate = useNavigate()
  const { pathname, search } = useLocation()
  const journey = useSetupJourney()
  const considered = useRef(new Set<string>())
  useEffect(() => {
    if (!journey || considered.current.has(journey.workspaceId)) return
    considered.current.add(journey.workspaceId)
    if (beginsWithSetup(journey)) navigate(AppRoutes.setup, { replace: true })
  }, [journey, navigate])

  const leave = useEffectEvent(() => {
    const goesOn = startsPreparation(new URLSearchParams(search))
    if (!journey || journey.lifecycle === 'completed' || journey.dismissedAt || goesOn) return
    // Whoever leaves has no need to know that this could not be noted.
    BridgeClient.dismissSetup().then(setSetupJourney, () => {})
  })
  const before = useRef(pathname)
  useEffect(() => {
    const hasLeft = before.current === AppRoutes.setup && pathname !== AppRoutes.setup
    before.current = pathname
    if (hasLeft) leave()
  }, [pathname])

  return journey
}
