/*
 * Takes in batches of measurements, and builds a reliability report for one workspace and span of
 * time. Recording validates the batch and binds its workspace before the samples are written in
 * the same transaction. Reporting gathers episodes, samples and works, builds the operating part
 * first and hands it on to the reliability report. Records that can't be read or matched are
 * counted on the way, so that the report can allow for what it leaves out.
 */
import * as z from 'zod'
import { ProductError } from '../../shared/errors/ProductError.ts'
import {
  operatingMetricSampleSchema,
  type ReliabilityQuery,
  reliabilityQuerySchema,
} from '../../shared/node/routineStore/operatingMetrics.ts'
import type { RoutineStoreOperations } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import { jsonField } from '../database/columns.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { buildOperatingReport } from './buildOperatingReport.ts'
import { buildReliabilityReport } from './buildReliabilityReport.ts'
import { readSamples, writeSamples } from './metricSamples.ts'

type Operations = Pick<RoutineStoreOperations, 'reliability' | 'recordOperatingMetrics'>

const samplesSchema = z.array(operatingMetricSampleSchema).max(128)

/** How well the routines run: what is measured, and what it tells. */
export function metricsOperations(database: RoutineDatabase): Operations {
  return {
    recordOperatingMetrics(given) {
      const samples = samplesSchema.parse(given)
      // The set reduces the batch to its distinct workspaces. An empty batch has none and changes
      // nothing; a batch with two or more is refused before the transaction begins.
      const [workspaceId, ...others] = new Set(samples.map((sample) => sample.workspaceId))
      if (workspaceId === undefined) return
      if (others.length) {
        throw new ProductError('validation-failed', 'Measurements must belong to one workspace.')
      }
      // Nothing that anybody shows has changed.
      database.transaction(
        () => {
          database.bindWorkspace(workspaceId)
          writeSamples(database, samples)
        },
        { isShown: false },
      )
    },

    reliability(given) {
      const query = reliabilityQuerySchema.parse(given)
      const episodes = readEpisodes(database, query)
      const { samples, unverifiable } = readSamples(database, query)
      const works = readWorks(database, query)
      // Episodes that can't be verified stay out of this sum and go to the reliability report on
      // their own.
      const unverifiableSamples = unverifiable + works.unverifiable
      const operating = buildOperatingReport(query, samples, works.works, unverifiableSamples)
      return buildReliabilityReport(query, episodes.pairs, episodes.unverifiable, operating)
    },
  }
}

/** All recoveries of the workspace, each with its work. */
function readEpisodes({ sql, supervision }: RoutineDatabase, { workspaceId }: ReliabilityQuery) {
  const ids = sql
    .prepare(
      `SELECT id FROM supervision_committed
        WHERE kind = 'episode' AND ${jsonField('workspaceId')} = ? ORDER BY id`,
    )
    .pluck()
    .all(workspaceId) as string[]
  const episodes = supervision.readMany('episode', ids)
  const workIds = [...new Set(episodes.map(({ workId }) => workId))]
  const works = new Map(supervision.readMany('work', workIds).map((work) => [work.id, work]))
  const pairs = episodes.flatMap((episode) => {
    const work = works.get(episode.workId)
    // A work may have moved on since the recovery: one at generation 3 still fits an episode of
    // generation 2, but one at generation 1 does not. Episodes that fail here are counted as
    // unverifiable below.
    const isOfWork =
      work?.workspaceId === workspaceId &&
      episode.workspaceId === workspaceId &&
      work.generation >= episode.generation
    return isOfWork ? [{ episode, work }] : []
  })
  return { pairs, unverifiable: ids.length - pairs.length }
}

/** The works that were admitted in the time, or were still open then. */
function readWorks(
  { sql, supervision }: RoutineDatabase,
  { workspaceId, from, to }: ReliabilityQuery,
) {
  // `julianday` turns the texts into numbers, so they compare as moments. It gives NULL for a
  // missing date, which is how a work without `settledAt` passes as still open.
  const admitted = `julianday(${jsonField('admittedAt')})`
  const settled = `julianday(${jsonField('settledAt')})`
  const ids = sql
    .prepare(
      `SELECT id FROM supervision_committed
        WHERE kind = 'work' AND ${jsonField('workspaceId')} = @workspaceId
          AND ${admitted} <= julianday(@to) AND (${admitted} >= julianday(@from)
            OR ${settled} IS NULL OR ${settled} >= julianday(@from))
        ORDER BY ${admitted}, id`,
    )
    .pluck()
    .all({ workspaceId, from, to }) as string[]
  const works = supervision.readMany('work', ids).filter((work) => work.workspaceId === workspaceId)
  return { works, unverifiable: ids.length - works.length }
}
