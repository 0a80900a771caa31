/*
 * Puts a table of file names and contents through runsWithContent and compares the verdicts. Plain
 * text is turned into UTF-8 bytes first.
 */
import { expect, it } from 'vitest'
import { runsWithContent } from './opened-content.ts'

/**
 * The leading mark becomes the bytes ff fe and a zero byte follows every ASCII letter, so '<html>'
 * is found only after both are stripped.
 */
const utf16 = (text: string) => Buffer.from(`\ufeff${text}`, 'utf16le')

it.each<[string, string | Uint8Array, boolean]>([
  ['page', '\ufeff\n <P>Hello', true],
  ['page', 'Hello <script src="x">', true],
  ['page', utf16('<html>'), true],
  ['page', '<!-- --><b>', true],
  ['page.unknown', '<!DOCTYPE html>', true],
  ['script', '#!/bin/sh', true],
  ['entry', '# A comment\n[Desktop Entry]\nExec=x', true],
  ['program', Buffer.from('7f454c460201', 'hex'), true],
  ['run.sh', 'nothing', true],
  ['notes', 'Ask <mara@old-harbour.test>: 3 < 4 [Desktop Entry]', false],
  ['notes', '', false],
  ['drawing.dwg', 'AC1032', false],
  // Systems know these by their names.
  ['invoice.xml', '<?xml version="1.0"?><Invoice>', false],
  ['README.md', '<h1>Orvanta</h1>', false],
])('%s with %j runs when it is opened: %s', (name, content, runs) => {
  expect(runsWithContent(name, typeof content === 'string' ? Buffer.from(content) : content)).toBe(runs)
})
