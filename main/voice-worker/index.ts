// The speech process: recognition and synthesis, in a process of its own since a damaged model ends the one that loads
// it. speech-process.ts is its entry; others only need its language.
export type * from './protocol.ts'
