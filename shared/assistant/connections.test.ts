/*
 * Covers what the program reads about outside accounts and what a user enters for a mailbox. The
 * first half feeds answers of the service to the readers in connections.ts, where a bad optional
 * part disappears and a bad required one gives null. The second half tests the checks for hosts,
 * addresses, ports and security, and then the form validation, which collects its errors by field
 * instead of stopping at the first.
 */
import { describe, expect, it } from 'vitest'
import {
  normalizeVynAiConnection,
  normalizeVynAiConnectionList,
  normalizeVynAiConnectionProvider,
  normalizeVynAiConnectionStart,
  normalizeVynAiImapPreset,
} from './connections.ts'
import { validateVynAiEmailAccountInput } from './mail-accounts.ts'
import {
  isVynAiEmailAddress,
  isVynAiHostname,
  normalizeVynAiMailPort,
  normalizeVynAiMailSecurity,
} from './mail-servers.ts'

/**
 * Begins with a capital, so the first row can show that ids are put in lower case.
 */
const id = 'A0000000-0000-4000-8000-000000000001'
const account = { id, provider: 'google', account_email: ' ann@acme.test ', status: 'active' }
/**
 * 'TLS' is another word for 'ssl', which is what the results hold.
 */
const server = { host: 'mail.acme.test', port: 993, security: 'TLS' }

describe('a connected account', () => {
  // The second object lists only the fields that matter to the row, and null means that the
  // account is refused. The row with 'soon' shows that a bad connected_at gives null and doesn't
  // fall back to created_at; only a missing one does.
  it.each<[object, object | null]>([
    [{}, { id: id.toLowerCase(), account_email: 'ann@acme.test', scopes: [], connected_at: null }],
    [{ account_email: ' ', account_label: 'Ann' }, { account_email: 'Ann' }],
    [{ account_email: ' ' }, null],
    [{ status: 'paused' }, null],
    [{ scopes: ['read', 7, ' '] }, { scopes: ['read'] }],
    [{ created_at: '2026-01-02' }, { connected_at: '2026-01-02' }],
    [{ connected_at: 'soon', created_at: '2026-01-02' }, { connected_at: null }],
    [{ imap: server }, { imap: { ...server, security: 'ssl' } }],
  ])('with %j', (more, read) => {
    const found = normalizeVynAiConnection({ ...account, ...more })
    if (read) expect(found).toMatchObject(read)
    else expect(found).toBeNull()
  })

  it('goes without a server that is none, and without secrets', () => {
    // Port 0 is out of range, so imap goes while the account stays. The passwords sit at two
    // depths, at the top and in a server that is kept.
    const sent = { ...account, password: 'x', imap: { ...server, port: 0 }, smtp: { ...server, password: 'x' } }
    const found = normalizeVynAiConnection(sent)
    expect(found).not.toHaveProperty('imap')
    // Searches the whole text of the result, so the word may not turn up at any depth.
    expect(JSON.stringify(found)).not.toContain('password')
  })
})

// Names, categories and kinds that aren't sent are worked out from the provider: 'acme_drive'
// becomes 'Acme Drive'. Whether it is available has no fallback, so undefined refuses it.
it.each<[object, object | null]>([
  [{ provider: 'google' }, { name: 'Gmail', category: 'email', kind: 'oauth', multiple: true, icon: null }],
  [{ provider: 'acme_drive' }, { name: 'Acme Drive', category: 'other', kind: 'oauth' }],
  [
    { provider: 'imap_smtp', multiple: false },
    { kind: 'credentials', multiple: false },
  ],
  [{ provider: 'google', available: undefined }, null],
  [{ provider: 'Google' }, null],
])('the provider %j', (provider, read) => {
  const found = normalizeVynAiConnectionProvider({ available: true, ...provider })
  if (read) expect(found).toMatchObject(read)
  else expect(found).toBeNull()
})

it('leaves out bad rows, but refuses what is no list of accounts', () => {
  const provider = { provider: 'google', available: true }
  // Sixty rows with the bad one first. The list is cut to 50 before the rows are read, so the bad
  // row uses up a place and 49 are left.
  const providers = [{}, ...Array(59).fill(provider)]
  const list = normalizeVynAiConnectionList({ connections: [account, { ...account, status: '' }], providers })
  expect([list?.connections.length, list?.providers.length]).toEqual([1, 49])
  // Missing providers give an empty list, but missing connections, two lines down, give null.
  expect(normalizeVynAiConnectionList({ connections: [] })).toEqual({ connections: [], providers: [] })
  // One account above the limit refuses the answer, where surplus providers are merely cut.
  expect(normalizeVynAiConnectionList({ connections: Array(101).fill(account) })).toBeNull()
  expect(normalizeVynAiConnectionList({ providers })).toBeNull()
})

it('opens a sign-in at secure addresses alone', () => {
  const start = (authorization_url: string) => normalizeVynAiConnectionStart({ authorization_url, state: 's' })
  expect(start('https://acme.test/sign-in')).toMatchObject({ expires_at: null })
  // The file address parses well and fails by its protocol; '/sign-in' has no base to stand on and
  // doesn't parse at all.
  for (const address of ['http://acme.test', 'file:///etc/passwd', '/sign-in', '']) expect(start(address)).toBeNull()
})

it('suggests both servers or none', () => {
  const known = { host: 'mail.acme.test', port: 993, security: 'ssl' }
  // The username is sent but not expected back: a suggestion holds only host, port and security.
  expect(normalizeVynAiImapPreset({ imap: { ...server, username: 'x' }, smtp: server })).toStrictEqual({
    imap: known,
    smtp: known,
  })
  // One bad port takes the good server with it.
  expect(normalizeVynAiImapPreset({ imap: server, smtp: { ...server, port: null } })).toBeNull()
})

it('knows hosts, addresses, ports and kinds of security', () => {
  // 63 letters are the most that one part of a host name may have; the list below has one with 64.
  const hosts = ['localhost', 'a-b.test', '10.0.0.1', `${'a'.repeat(63)}.test`]
  expect(hosts.filter(isVynAiHostname)).toEqual(hosts)
  expect(['', 'a..b', '.a', 'a.', '-a', 'a-', 'a_b', 'a'.repeat(64)].filter(isVynAiHostname)).toEqual([])
  // The address needs a dot in its domain and more than one letter after it, and 65 letters before
  // the @ are too many.
  expect(
    ['a@b.co', 'a@b', 'a@b.c', 'a b@c.de', 'a@@c.de', `${'a'.repeat(65)}@c.de`].filter(isVynAiEmailAddress),
  ).toEqual(['a@b.co'])
  // Digits may come as text with spaces around them, but not with separators, fractions or leading
  // zeros.
  expect([993, '993', ' 587 ', 0, 65_536, '1,000', 99.5, '000993', '', null].map(normalizeVynAiMailPort)).toEqual([
    ...[993, 993, 587, null, null, null, null, null, null, null],
  ])
  // 'toString' is a property that plain objects inherit, so a careless lookup by name would find
  // something for it.
  expect([' SSL/TLS ', 'Plain', 'StartTLS', 'toString', 1].map(normalizeVynAiMailSecurity)).toEqual([
    ...['ssl', 'none', 'starttls', null, null],
  ])
})

describe('a mailbox that is entered', () => {
  const login = { host: ' Mail.Acme.test ', port: '993', security: 'ssl', username: ' ann ', password: ' p ' }
  // The blank display_name must be missing from the cleaned input, not come back as an empty
  // string.
  const whole = { account_email: ' ann@acme.test ', display_name: ' ', imap: login, smtp: login }

  it('is cleaned, but for its passwords', () => {
    // Spaces can belong to a password, so ' p ' keeps them while the username loses its own.
    const cleaned = { host: 'mail.acme.test', port: 993, security: 'ssl', username: 'ann', password: ' p ' }
    expect(validateVynAiEmailAccountInput(whole)).toStrictEqual({
      input: { account_email: 'ann@acme.test', imap: cleaned, smtp: cleaned },
      errors: null,
    })
  })

  it('says all at once what is missing, from top to bottom', () => {
    const { errors } = validateVynAiEmailAccountInput({})
    const fields = ['host', 'port', 'security', 'username', 'password']
    // Object.keys gives the order in which the errors were added, so this also fixes the order of
    // the checks.
    expect(Object.keys(errors ?? {})).toEqual([
      'account_email',
      ...fields.map(field => `imap.${field}`),
      ...fields.map(field => `smtp.${field}`),
    ])
    expect(errors?.['smtp.host']).toBe('Enter the outgoing mail server.')
  })

  it.each<[object, object]>([
    [{ account_email: 'ann' }, { account_email: 'Enter the full email address, such as name@example.com.' }],
    [{ display_name: 'x'.repeat(121) }, { display_name: 'Keep the display name under 120 characters.' }],
    [{ imap: { ...login, port: 0 } }, { 'imap.port': 'Enter a port between 1 and 65535.' }],
    [{ smtp: { ...login, security: '' } }, { 'smtp.security': 'Choose SSL/TLS, STARTTLS or none.' }],
    [{ smtp: { ...login, password: 'a\tb' } }, { 'smtp.password': 'That password is too long.' }],
    [{ smtp: { ...login, password: 'x'.repeat(1_025) } }, { 'smtp.password': 'That password is too long.' }],
  ])('with %j', (more, errors) => {
    // A single error is enough to withhold the input, even if all other fields are good.
    expect(validateVynAiEmailAccountInput({ ...whole, ...more })).toEqual({ input: null, errors })
  })

  // In a patch an empty display_name is a change, as it clears the name. An empty host, address or
  // password means that the field was left alone.
  it.each<[object, object | null]>([
    [{ display_name: '' }, { display_name: '' }],
    [{ imap: { password: 'new', host: '' } }, { imap: { password: 'new' } }],
    [{ account_email: '', imap: { password: '' } }, null],
    [{}, null],
  ])('is changed by %j', (patch, input) => {
    const nothing = { account_email: 'There is nothing to change on this account.' }
    // With partial set, missing fields are no errors, but a patch in which nothing remains is one,
    // reported at account_email.
    expect(validateVynAiEmailAccountInput(patch, { partial: true })).toStrictEqual(
      input ? { input, errors: null } : { input: null, errors: nothing },
    )
  })
})
