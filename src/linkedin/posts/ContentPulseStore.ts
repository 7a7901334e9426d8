import type { WriteCheck } from '../../shared/node/storage/writeCheck.ts'
import {
  type ContentPulseState,
  contentPulseStateSchema,
  defaultContentPulseState,
} from '../../shared/records/contentPulse.ts'
import { StateFile, type StatePlace } from '../StateFile.ts'

/** The user's posts with all their figures. Each change has a revision of its own. */
export class ContentPulseStore extends StateFile<typeof contentPulseStateSchema> {
  constructor(place: StatePlace) {
    super(place, 'linkedin-content-pulse', contentPulseStateSchema, defaultContentPulseState)
  }

  override update(change: (state: ContentPulseState) => void, guard?: WriteCheck) {
    return super.update((state) => {
      change(state)
      state.revision += 1
    }, guard)
  }
}
