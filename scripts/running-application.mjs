import { createHash } from 'node:crypto'
import { closeSync, openSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { endIfStopped } from './run.mjs'

/** It may be busy, and has this long to end. */
const PATIENCE_MS = 30_000

const { ORVANTA_USER_DATA, XDG_CONFIG_HOME } = process.env
const userData =
  ORVANTA_USER_DATA || join(XDG_CONFIG_HOME?.startsWith('/') ? XDG_CONFIG_HOME : join(homedir(), '.config'), 'Orvanta')

/**
 * Whether the application runs already, from here or from another copy of the project. It then comes forward, and does
 * what this start was to do. One that is about to end is waited for.
 */
const leaveToRunning = async () => {
  let folder
  try {
    folder = openSync(userData, 'r')
  } catch {
    return false // It has never run.
  }
  try {
    return await new Promise(resolve => {
      // By its folder's number, since a socket's path must be short.
      const socket = connect(`/proc/self/fd/${folder}/instance`)
      socket.on('connect', () => {
        socket.write(`${JSON.stringify({ arguments: process.argv.slice(2), folder: process.cwd() })}\n`)
      })
      socket.setEncoding('utf8').on('data', answer => {
        if (answer.startsWith('taken')) resolve(true)
      })
      // One that is there but says nothing hangs. A second one would only do harm.
      socket.setTimeout(PATIENCE_MS, () => {
        resolve(true)
        socket.destroy()
      })
      // The end of the connection is the end of the application.
      socket.on('error', () => resolve(false)).on('close', () => resolve(false))
    })
  } finally {
    closeSync(folder)
  }
}

/** An address without a file: it is free again when its process ends, however that comes. */
const claimStart = () => {
  const id = createHash('sha256').update(`${process.getuid()}:${userData}`).digest('hex').slice(0, 32)
  return new Promise(resolve => {
    const server = createServer(socket => socket.destroy()).unref()
    server
      .once('error', failure => resolve(failure.code !== 'EADDRINUSE'))
      .listen(`\0orvanta-run-${id}`, () => resolve(true))
  })
}

/**
 * Whether this start is the one that brings the application up. Another may be installing or building still, from here
 * or from another copy of the project: it is waited for, and followed if it fails.
 */
export const isFirstStart = async () => {
  for (let tries = 0; ; tries++) {
    if (await leaveToRunning()) return false
    if (await claimStart()) return true
    if (tries === 0) console.log('Orvanta is being started already …')
    await pause(200)
    endIfStopped()
  }
}
