// The helper process: everything that touches other programs happens there, since any of them may hang. Its entry is
// helper-process.ts; others only need its language.
export type * from './protocol.ts'
