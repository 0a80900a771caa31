/*
 * Checks the store of the device id and the encrypted session against a real file, with the vault,
 * clock and servers of the bench. Most tests sign in through the service to get a genuine record,
 * then change the file, the key or the time and look at what is left. A read through stored() uses
 * a fresh store, as after a restart, while the bench's own store still remembers the last record
 * it saw.
 */
import { mkdir, rm } from 'node:fs/promises'
import { expect, it } from 'vitest'
import { createAuthBench, DAY, MINUTE } from './scripted-auth.ts'

it('makes the device id once, also for those who ask at the same time', async () => {
  const { store, readFile } = await createAuthBench()
  // Both calls start before a file exists. The store runs them one after the other, so the second
  // reads the id the first wrote.
  const ids = await Promise.all([store.deviceId(), store.deviceId()])
  expect(ids[0]).toMatch(/^[0-9a-f-]{36}$/)
  expect(new Set([...ids, await store.deviceId(), (await readFile()).deviceId]).size).toBe(1)
})

it('keeps what else stands in the file, until the session is cleared', async () => {
  const bench = await createAuthBench()
  const session = await bench.signInToVyn()
  const record = await bench.readFile()
  // A field the store does not know must survive saving, but not clearing, which keeps the device
  // id alone.
  await bench.writeFile(JSON.stringify({ ...record, later: 1 }))
  await bench.store.saveSession(session)
  expect(await bench.readFile()).toMatchObject({ later: 1, deviceId: session.deviceId })
  await bench.store.clearSession()
  expect(await bench.readFile()).toEqual({ deviceId: session.deviceId })
})

it('keeps the session in memory alone, and removes a stored one, without credential encryption', async () => {
  const bench = await createAuthBench()
  const session = await bench.signInToVyn()
  bench.secrets.available = false
  expect(await bench.stored()).toBeNull()
  await bench.store.saveSession(session)
  expect(await bench.readFile()).toEqual({ deviceId: session.deviceId })
  expect(bench.logged).toEqual([
    'The saved sign-in waits: platform credential encryption is unavailable',
    'Orvanta kept this session in memory only because platform credential encryption is unavailable',
  ])
})

it('finds no session in a damaged file or behind a lost key, and can store one again', async () => {
  const bench = await createAuthBench()
  const session = await bench.signInToVyn()
  const before = await bench.readFile()
  bench.secrets.key = 'second'
  expect(await bench.stored()).toBeNull()
  // Restoring does not write, so the session would be found again if the first key came back.
  expect(await bench.readFile()).toEqual(before)
  expect(bench.logged).toEqual(['The saved sign-in could not be decrypted'])
  // A cut-off object, valid JSON that is no object, and an empty file.
  for (const text of ['{"deviceId":', '[]', '']) {
    await bench.writeFile(text)
    expect(await bench.stored()).toBeNull()
  }
  await bench.store.saveSession(session)
  expect(await bench.stored()).toEqual(session)
})

// The last id is well formed but of version 1, and only version 4 is accepted.
it.each([7, '', 'device', '00000000-0000-1000-8000-000000000001'])('replaces the device id %j', async deviceId => {
  const { readFile, store, writeFile } = await createAuthBench()
  await store.deviceId()
  await writeFile(JSON.stringify({ deviceId, later: 1 }))
  const replaced = await store.deviceId()
  expect(replaced).toMatch(/^[0-9a-f]{8}-[0-9a-f]{4}-4/)
  expect(await readFile()).toEqual({ deviceId: replaced, later: 1 })
})

it('keeps the device id though the file becomes unreadable while the application runs', async () => {
  const { path, readFile, store, writeFile } = await createAuthBench()
  const deviceId = await store.deviceId()
  await rm(path)
  // A folder at the path makes the file unreadable without being missing. Asking for the id
  // between these two steps would find it missing, and the store would forget the id.
  await mkdir(path)
  expect(await store.deviceId()).toBe(deviceId)
  await rm(path, { recursive: true })
  await writeFile('{"dev')
  await store.clearSession()
  expect(await readFile()).toEqual({ deviceId })
})

it('gives an expired session only while it can be renewed', async () => {
  const pos = await createAuthBench()
  await pos.signInToVyn()
  // The access token lasts 3600 seconds, so it ends at exactly this moment; the refresh token has
  // 30 days and keeps the session renewable.
  await pos.clock.pass(60 * MINUTE)
  expect(await pos.stored()).not.toBeNull()
  await pos.clock.pass(30 * DAY)
  expect(await pos.stored()).toBeNull()

  const site = await createAuthBench()
  await site.signInToSite()
  // The site's grant ends after exactly 30 days and has no refresh token to renew it with.
  await site.clock.pass(30 * DAY)
  expect(await site.stored()).toBeNull()
})
