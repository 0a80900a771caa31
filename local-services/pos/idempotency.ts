import { createHash } from 'node:crypto'
import type { MiddlewareHandler } from 'hono'
import { PosError } from '../contract.ts'

interface Answer {
  request: string
  /** Null when nothing was done, by a refusal or a fault of the server: the key is free again. */
  response: Promise<Response | null>
}

const isWrite = (method: string): boolean => method !== 'GET' && method !== 'HEAD'

/**
 * A write repeated with its key gets the first answer again, also while the first is still at work. Each route has keys
 * of its own: one action's file and its outcome come under the same.
 */
export const idempotent = (answers = new Map<string, Answer>()): MiddlewareHandler => {
  return async (context, next) => {
    const { method, path } = context.req
    if (!isWrite(method)) return next()
    const given = context.req.header('idempotency-key') ?? ''
    if (!/^[\w.:-]{16,128}$/.test(given))
      throw new PosError(400, 'IDEMPOTENCY_KEY_REQUIRED', 'This request needs an Idempotency-Key.')

    const body = await context.req.raw.clone().arrayBuffer()
    const request = createHash('sha256').update(new Uint8Array(body)).digest('hex')
    const key = `${context.get('account').id} ${method} ${path} ${given}`
    const earlier = answers.get(key)
    if (earlier) {
      if (earlier.request !== request)
        throw new PosError(409, 'IDEMPOTENCY_KEY_REUSED', 'This Idempotency-Key belongs to another request.')
      const response = await earlier.response
      if (response) return response.clone()
    }

    let settle: (response: Response | null) => void = () => undefined
    answers.set(key, { request, response: new Promise(resolve => (settle = resolve)) })
    await next()
    const kept = context.res.ok ? context.res.clone() : null
    if (!kept) answers.delete(key)
    settle(kept)
  }
}
