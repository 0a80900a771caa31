// `npm run bench`. To add a figure, add what measures it to the list.

import { bridgeFigures } from './bridge.ts'
import { conversationFigures } from './conversation.ts'
import { dashboardFigures } from './dashboard.ts'
import { drawingFigures } from './drawing.ts'
import type { Figure } from './figure.ts'
import { filesFigures } from './files.ts'
import { gatewayPolicy } from './gateway-policy.ts'
import { launchFigures } from './launch.ts'
import { liveVoiceFigures } from './live-voice.ts'
import { posLists } from './pos-lists.ts'
import { posRequests } from './pos-requests.ts'
import { recordFigures } from './records.ts'
import { speechFigures } from './speech.ts'
import { workspaceFigures } from './workspace.ts'

/**
 * The order here is also the order of running and of printing. An entry may return its figures at
 * once or as a promise, since the loop awaits either.
 */
const measurements: (() => Figure[] | Promise<Figure[]>)[] = [
  launchFigures,
  bridgeFigures,
  dashboardFigures,
  workspaceFigures,
  recordFigures,
  drawingFigures,
  conversationFigures,
  gatewayPolicy,
  posLists,
  posRequests,
  filesFigures,
  speechFigures,
  liveVoiceFigures,
]

const figures: Figure[] = []
// One after the other: they would disturb each other.
for (const measure of measurements) figures.push(...(await measure()))

/**
 * Small values keep two significant digits: 0.0123 is printed as 0.012, 1.234 as 1.23 and 152.4 as
 * 152.
 */
const digits = (value: number) => (value < 0.1 ? value.toPrecision(2) : value.toFixed(value < 10 ? 2 : 0))
/**
 * The longest name sets the column, so printing has to wait until all the figures are there.
 */
const width = Math.max(...figures.map(figure => figure.name.length))
for (const { name, value, unit, limit } of figures) {
  // Not a number counts as broken too.
  const broken = limit !== undefined && !(value <= limit)
  const bound = limit === undefined ? '' : `at most ${limit}${broken ? '  BROKEN' : ''}`
  console.log(`${name.padEnd(width)}  ${digits(value).padStart(7)} ${unit.padEnd(3)}  ${bound}`.trimEnd())
  // Sets the code without ending the process, so the figures after a broken one are still printed.
  if (broken) process.exitCode = 1
}
