/*
 * Exercises the router with in-memory sources that hand back the account they receive, which shows
 * the record the router passed on. The first test covers the choice of a source by provider,
 * duplicate mailboxes and accounts without a route. The second shows that the draft permission
 * comes from the current listing and not from the request.
 */
import { expect, test } from 'vitest'
import type { MailAccount, MailSourceState } from '../shared/records/emailTriage.ts'
import { defaultRunProfile } from '../shared/records/runProfiles.ts'
import type { MailDraftSaveRequest, MailRequest, MailSource } from './MailSource.ts'
import { MailSourceRouter } from './MailSourceRouter.ts'

const makeAccount = (fields: Partial<MailAccount> = {}): MailAccount => ({
  accountId: 'gmail-1',
  address: 'anna@birkholm.example',
  provider: 'gmail',
  canSaveDraft: false,
  ...fields,
})

/** A source that answers each call with the account that it was given. */
function makeSource(accounts: MailAccount[], state: MailSourceState = 'ready') {
  // The cast to `never` lets one function stand in for methods with different result types.
  const answer = async ({ account }: MailRequest) => account as never
  const source: MailSource = {
    // `accounts` is handed out by reference, so a test can change what the next call lists.
    access: async () => ({ accounts, state }),
    scan: answer,
    readThread: answer,
    checkDraftSave: answer,
    saveDraft: answer,
  }
  return source
}

const since = '2030-05-01T00:00:00Z'
const runProfile = defaultRunProfile('openai')

test('each provider reaches its own mailboxes, and the first way to one is taken', async () => {
  const own = makeAccount()
  // Trimmed and in lower case this is the address of `own`, so both share one route key.
  const again = makeAccount({ accountId: 'other', address: ' Anna@Birkholm.example' })
  const outlook = makeAccount({ accountId: 'outlook-1', provider: 'microsoft-mail' })
  const router = new MailSourceRouter(
    [
      { providerId: 'anthropic', source: makeSource([outlook], 'checking') },
      { providerId: 'openai', source: makeSource([own, again]) },
    ],
    () => 'anthropic',
  )
  // One listed account is enough for 'ready', although the source itself says 'checking'.
  expect(await router.access()).toEqual({ accounts: [outlook], state: 'ready' })
  expect(await router.access(runProfile)).toEqual({ accounts: [own], state: 'ready' })
  const nobody = { ...runProfile, providerId: 'other' }
  expect(await router.access(nobody)).toEqual({ accounts: [], state: 'unavailable' })
  // `again` lost its mailbox to `own`, and `outlook` is listed under another provider.
  for (const account of [again, outlook]) {
    await expect(router.scan({ account, runProfile, since })).rejects.toThrow(
      'The selected mail connection changed. Refresh email to continue.',
    )
  }
})

test('what a mailbox takes is asked of it, not of the caller', async () => {
  const account = makeAccount()
  const accounts = [account]
  const source = makeSource(accounts)
  const router = new MailSourceRouter([{ providerId: 'openai', source }], () => 'openai')
  const request = { account: { ...account, canSaveDraft: true }, runProfile, since }
  expect(await router.scan(request)).toEqual(account)
  const save = request as unknown as MailDraftSaveRequest
  await expect(router.saveDraft(save)).rejects.toThrow('Draft saving is not enabled')
  // The same router sees the change, because it asks the source again.
  accounts[0] = { ...account, canSaveDraft: true }
  expect(await router.saveDraft(save)).toEqual(accounts[0])
})
