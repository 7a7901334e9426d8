/*
 * Defines the channels for the state of the connectors and for changing their authority and
 * account preferences.
 */
import * as z from 'zod'
import { connectorAuthoritySchema } from '../records/actionPolicy.ts'
import { connectorStatusEntrySchema, connectorStatusListSchema } from '../records/connectors.ts'
import { externalAccountPreferenceUpdateSchema } from '../records/externalAccounts.ts'
import { request } from './channel.ts'

/** Refreshing asks the runtimes again. */
const statusRequest = z.object({ refresh: z.boolean().default(false) })

/**
 * Without a refresh flag a status request counts as false. Both updates answer with the same list
 * schema as the catalog, so the settings can show the result without asking again.
 */
export const connectorChannels = {
  'connectors.status': request(statusRequest, z.array(connectorStatusEntrySchema)),
  /** The connectors with their accounts, for the settings. */
  'connectors.catalog': request(
    statusRequest.extend({ providerId: z.string().min(1).optional() }),
    connectorStatusListSchema,
  ),
  'connectors.authority.update': request(connectorAuthoritySchema, connectorStatusListSchema),
  'connectors.account.preference.update': request(
    externalAccountPreferenceUpdateSchema,
    connectorStatusListSchema,
  ),
}
