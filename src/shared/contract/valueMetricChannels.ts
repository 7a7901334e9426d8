/*
 * Offers the catalog of value metrics and a report on one metric over one period, and tells of
 * changes through an event, after which a page can query again.
 */
import * as z from 'zod'
import {
  valueMetricCatalogSchema,
  valueMetricIdSchema,
  valueMetricReportSchema,
  valueMetricsChangeSchema,
  valuePeriodSchema,
} from '../records/valueMetrics.ts'
import { event, request, strictlyNothing } from './channel.ts'

export const valueMetricChannels = {
  'value-metrics.catalog': request(strictlyNothing, valueMetricCatalogSchema),
  'value-metrics.query': request(
    z.strictObject({ metricId: valueMetricIdSchema, period: valuePeriodSchema }),
    valueMetricReportSchema,
  ),

  'value-metrics.changed': event(valueMetricsChangeSchema),
}
