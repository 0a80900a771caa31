/*
 * Lends files to overlapping, failing and later readers, then checks that the paths they were
 * given read as empty.
 */
import { open, readFile } from 'node:fs/promises'
import { expect, it } from 'vitest'
import { MessageFiles } from './message-files.ts'

it('leaves nothing behind for a page that remembers where a message lay', async () => {
  const files = new MessageFiles()
  const seen: { path: string; text: string }[] = []
  const send = (...words: string[]) =>
    files.lend(
      words.map(word => Buffer.from(word)),
      async path => void seen.push({ path, text: await readFile(path, 'utf8') }),
    )
  await Promise.all([send('a ', 'long message'), send('another')])
  await expect(
    files.lend([Buffer.from('lost')], () => Promise.reject(new Error('The page has gone'))),
  ).rejects.toThrow()
  await send('short')
  expect(seen.map(({ text }) => text).sort()).toEqual(['a long message', 'another', 'short'])

  const paths = [...new Set(seen.map(({ path }) => path))]
  // The two overlapping sends need a file each; the failed one and 'short' take a freed file
  // instead of adding a third.
  expect(paths).toHaveLength(2)
  // Whatever the process opens next takes the lowest number that is free.
  const other = await open(import.meta.filename)
  // Had a lend closed its file, its number could now lead to this test's source.
  for (const path of paths) expect(await readFile(path, 'utf8')).toBe('')
  await other.close()
  files.close()
})
