// The language of computer control, which the main process, its helper process and the screens share.

export * from './apps.ts'
export * from './arguments.ts'
export * from './failures.ts'
export * from './handoff-names.ts'
export * from './limits.ts'
export * from './records.ts'
export * from './screen.ts'
export * from './tools.ts'
export * from './words.ts'
