// Where and in which language every test runs, and the application in it. A test that means another zone names it.
// Imported by the configurations, since a process takes its language from where it was started.
import { ownTemporaryFolder } from './temporary.mjs'

process.env.TZ = 'UTC'
// An English locale that every machine has. LANGUAGE would be asked before it.
process.env.LC_ALL = 'C.UTF-8'
delete process.env.LANGUAGE
// Also when somebody runs single files.
ownTemporaryFolder()
