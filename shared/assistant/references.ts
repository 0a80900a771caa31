// Files and folders of the workspace that a message refers to.

import { line, z } from '../checks.ts'
import { accept, type Described, later } from './fields.ts'
import { VYN_AI_MAX_REFERENCES } from './limits.ts'

const reference = later(() =>
  z.object({
    kind: z.enum(['file', 'folder']),
    source: z.enum(['enterprise', 'vyn_pos']),
    id: line(255).trim(),
    path: line(1_024).trim(),
    name: line(255).trim(),
  }),
)

export type VynAiReference = Described<typeof reference>

export const normalizeVynAiReference = (value: unknown): VynAiReference | null => accept(reference(), value)

/** The first 20 good ones; of the same file or folder only the first. */
export const normalizeVynAiReferences = (values: unknown): VynAiReference[] => {
  const found = new Map<string, VynAiReference>()
  for (const value of Array.isArray(values) ? values : []) {
    if (found.size === VYN_AI_MAX_REFERENCES) break
    const one = normalizeVynAiReference(value)
    const key = one && `${one.kind} ${one.id}`
    if (key && !found.has(key)) found.set(key, one)
  }
  return [...found.values()]
}
