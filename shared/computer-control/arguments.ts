// What the assistant sends along with each step. Whatever isn't named here is dropped.

import { accept, later, orNull } from '../assistant/fields.ts'
import { ATTACHMENT_ID } from '../assistant/files.ts'
import { line, linesOrEmpty, textOrEmpty, wholeNumber, z } from '../checks.ts'
import { COMPUTER_CONTROL_MAX_SCREEN_TEXT } from './limits.ts'
import { type ComputerControlTool, isComputerControlTool } from './tools.ts'

const MOST_FOUND = 100
/** Longer ones are refused with a reason of their own. */
const ANY_TEXT = 10_000

const shapes = later(() => {
  const app = line(120)
  const window_id = orNull(line(80))
  const ref = z.string().regex(/^e[1-9]\d{0,5}$/)
  const fileName = z.string().min(1).max(ANY_TEXT)
  const nothing = z.object({})
  return {
    desktop_status: nothing,
    desktop_apps_list: nothing,
    desktop_windows_list: z.object({ app }),
    desktop_read: z.object({
      app,
      window_id,
      max_chars: z
        .int()
        .min(1)
        .nullish()
        .transform(value => Math.min(value ?? COMPUTER_CONTROL_MAX_SCREEN_TEXT, COMPUTER_CONTROL_MAX_SCREEN_TEXT)),
    }),
    desktop_find: z.object({
      app,
      window_id,
      text: orNull(textOrEmpty(200)),
      role: orNull(textOrEmpty(60)),
      limit: orNull(wholeNumber(MOST_FOUND)),
    }),
    desktop_app_launch: z.object({ app, file: orNull(fileName) }),
    desktop_app_focus: z.object({ app, window_id }),
    desktop_click: z.object({ app, ref }),
    desktop_type: z.object({ app, ref, text: linesOrEmpty(4_000), replace: z.boolean().default(false) }),
    desktop_key: z.object({ app, key: line(40) }),
    desktop_open_url: z.object({ url: z.string().max(ANY_TEXT) }),
    // A picture of the screen shows every program: naming one of them would only mislead.
    desktop_screenshot: z.union([
      z.object({ target: z.literal('window'), app }),
      z.object({
        target: z
          .string()
          .nullish()
          .refine(target => target !== 'window')
          .transform(() => 'screen' as const),
      }),
    ]),
    desktop_file_handoff: z.discriminatedUnion('direction', [
      z.object({ direction: z.literal('to_vyn'), file_name: fileName }),
      z.object({
        direction: z.literal('to_computer'),
        attachment_id: z.string().regex(ATTACHMENT_ID),
        file_name: orNull(fileName),
      }),
    ]),
    desktop_run: z.object({
      command_id: line(61),
      arguments: z
        .record(z.string(), z.unknown())
        .nullish()
        .transform(value => value ?? {}),
    }),
  } satisfies Record<ComputerControlTool, z.ZodType>
})

type Shapes = ReturnType<typeof shapes>
export type ComputerControlArguments = {
  [Tool in ComputerControlTool]: { tool: Tool } & z.output<Shapes[Tool]>
}[ComputerControlTool]

/** The arguments as their tool reads them, or null. */
export const normalizeComputerControlArguments = (tool: string, raw: unknown): ComputerControlArguments | null => {
  if (!isComputerControlTool(tool)) return null
  const found = accept<z.ZodType>(shapes()[tool], raw) as object | null
  return found && ({ ...found, tool } as ComputerControlArguments)
}

/** The program that the step is about. */
export const appOf = (given: ComputerControlArguments): string | null => ('app' in given ? given.app : null)
