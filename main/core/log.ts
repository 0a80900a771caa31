type LogLevel = 'error' | 'warn' | 'info'
export type Log = (level: LogLevel, message: string, context?: Record<string, unknown>) => void

/**
 * Whatever stands under a key that contains one of these words is never written. What ended badly is told by other keys:
 * `exit`, `reason`, `errorNumber`.
 */
const redactedKeys = /password|pwd|secret|token|authorization|cookie|code/i

const redact = (value: unknown): unknown => {
  if (Array.isArray(value)) return value.map(redact)
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [key, redactedKeys.test(key) ? '[REDACTED]' : redact(member)]),
  )
}

interface LogOutput {
  now(): Date
  out(line: string): void
  err(line: string): void
}

export const createLog =
  (output: LogOutput): Log =>
  (level, message, context) => {
    const record = {
      timestamp: output.now().toISOString(),
      level,
      message,
      ...(context === undefined ? {} : { context: redact(context) }),
    }
    const line = `${JSON.stringify(record)}\n`
    if (level === 'info') output.out(line)
    else output.err(line)
  }

/** Writes to the process's own streams. They may end before the process does, with the terminal that started it. */
export const createProcessLog = (): Log => {
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})
  return createLog({
    now: () => new Date(),
    out: line => process.stdout.write(line),
    err: line => process.stderr.write(line),
  })
}

/** What a log record may say of a failure: never the error object itself. */
export const errorName = (failure: unknown): string => (failure instanceof Error ? failure.name : typeof failure)
