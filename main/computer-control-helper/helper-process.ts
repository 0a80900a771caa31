// The entry of the helper process.
import { createLinuxDesktop } from '../../platform/linux/desktop/index.ts'
import { errorText } from '../../shared/failures.ts'
import { driversOver } from './drivers/index.ts'
import { Helper } from './helper.ts'
import { parentPortTransport, stdioTransport } from './transports.ts'

const isChild = process.send !== undefined
const transport = isChild ? parentPortTransport(process) : stdioTransport(process.stdin, process.stdout)
const helper = new Helper({
  driverFor: driversOver(() => createLinuxDesktop(process.env)),
  context: { platform: process.platform as never, resourcesPath: process.cwd() },
  post: transport.post,
})

process.on('uncaughtException', failure => {
  transport.post({ id: 0, type: 'fault', message: errorText(failure).slice(0, 300) })
})
process.on('exit', () => helper.close())
// Without a listener these would end the process before it has ended what it started.
for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, () => process.exit())
if (isChild) process.on('disconnect', () => process.exit())

transport.onMessage(request => helper.handle(request))
