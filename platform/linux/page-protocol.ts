// What passes between a window and the script in its page. Everything is copied as wire.ts says.

import type { FailureKind } from '../../shared/failures.ts'
import type { Os } from '../index.ts'

/** Written into the script as it is handed to the page. */
export interface PageSettings {
  /** The name of the function through which the page speaks. It is gone before the page's own scripts run. */
  binding: string
  /** The same for its guards, so that no page can speak for them. */
  guardBinding: string
  /** The only origin whose top frame is served. */
  origin: string
  os: Os
  storeBuild: boolean
  /** Combinations that are left to the browser: zoom, full screen, its tools. */
  browserKeys: string[]
  /** The page draws the window's frame. */
  frameless: boolean
}

export type Edge = 'n' | 's' | 'e' | 'w' | 'ne' | 'nw' | 'se' | 'sw'

export type FromPage =
  | ['request', id: number, channel: string, ...value: [] | [unknown]]
  | ['signal', channel: string, value: unknown]
  /** The page holds the files; they are asked for by this number. */
  | ['paths', id: number, count: number]
  /** The page is about to listen. The answer comes once it may. */
  | ['microphone', id: number]
  | ['microphoneClosed']

export type Told =
  /** The user has clicked, wherever it was. */
  | 'clicked'
  /** The user has pressed a key that sets something off. */
  | 'pressed'
  /** The user has clicked a link with this address. */
  | 'open'
  | 'key'
  | 'drag'
  | 'resize'
  | 'toggleMaximized'
  /** The frame that first shows a text is on its way. */
  | 'drawn'
  | 'bridgeFailed'

/** A word and, for some, what it is about. Plain texts are all that no page can bend. */
export type Tell = (what: Told, about?: string) => void

export type ToPage =
  | ['answer', id: number, value: unknown]
  | ['failure', id: number, message: string, kind?: FailureKind]
  | ['event', channel: string, ...payload: [] | [unknown]]

/**
 * The page's end of the conversation, as the application calls it. A message too large for the protocol travels as a
 * file: down through the page's file field, up as a blob that the application reads.
 */
export interface PagePort {
  /** Null: the message lies in the file field. Resolves once it has been read. */
  receive(text: string | null): Promise<void> | undefined
  /** Hands out, once, what a message announced: a blob, or the dropped files. */
  take(id: number): unknown
}

/** Announces a message that is to be read from the page: "#" and the number to take it by, its size after a blank. */
export const announced = /^#(\d+) (\d+)$/

/** Text beyond this is slower through the protocol than as a file. */
export const LARGEST_TEXT = 48 * 1024
