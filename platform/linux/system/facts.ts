import { homedir, hostname, release, tmpdir } from 'node:os'
import { isAbsolute, join } from 'node:path'
import type { Facts } from '../../index.ts'
import type { Environment } from './programs.ts'

export interface FactsOptions {
  version: string
  /** The folder that holds `build/` and the compiled code. */
  applicationRoot: string
  packaged: boolean
  /** Otherwise the variable ORVANTA_USER_DATA names it, or it lies in the user's configuration folder. */
  userData?: string
  environment?: Environment
  arguments?: readonly string[]
}

/** A folder of the user's by its variable; a relative one is to be ignored. */
export const userFolder = (environment: Environment, variable: string, usual: string): string => {
  const named = environment[variable]
  return named && isAbsolute(named) ? named : join(environment.HOME || homedir(), usual)
}

export const createFacts = (options: FactsOptions): Facts => {
  const environment = options.environment ?? process.env
  return {
    os: 'linux',
    osRelease: release(),
    hostName: hostname(),
    packaged: options.packaged,
    storeBuild: false,
    version: options.version,
    applicationRoot: options.applicationRoot,
    userData:
      options.userData ||
      environment.ORVANTA_USER_DATA ||
      join(userFolder(environment, 'XDG_CONFIG_HOME', '.config'), 'Orvanta'),
    home: environment.HOME || homedir(),
    temporary: tmpdir(),
    arguments: options.arguments ?? process.argv.slice(2),
    environment,
  }
}
