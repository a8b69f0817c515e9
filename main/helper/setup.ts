import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import type { RepairResult } from '../../bridge/records/repair'
import { systemClock } from '../system/clock'
import { createOptionalProbes } from '../system/optional-probes'
import { runProcess } from '../system/process-runner'
import { createCommandTraces } from './evidence/command-trace'
import { helperLogPaths } from './evidence/helper-logs'
import { daemonIdentity } from './evidence/launchd'
import { createMacEvidence } from './evidence/mac-evidence'
import { windowsServiceState } from './evidence/windows-service'
import type { Installation } from './installation'
import { createHelperLifecycle } from './lifecycle'
import type { HelperLink } from './link'
import { createMacInstallation } from './mac/installation'
import { createHelperRegistration } from './mac/registration'
import { isDeveloperIdSigned, loadSmAppService } from './mac/sm-app-service'
import { createHelperManager } from './manager'
import { helperEndpoint } from './protocol'
import { installerDownloadUrl } from './windows/downloads'
import { mainEdition, secondEdition, type Edition } from './windows/editions'
import { isInstallPathFailure } from './windows/install-path'
import { createWindowsInstallation } from './windows/installation'
import { bindSystemRepair, repairWindowsHelper, type RepairMachine } from './windows/repair'
import { systemInstallResourcesDir } from './windows/system-install'

export interface ClientMachine {
  /** The runtime profile's kind. */
  kind: 'production' | 'preview' | 'development' | 'wandertuft'
  platform: NodeJS.Platform
  arch: string
  env: NodeJS.ProcessEnv
  version: string
  /** The product's reverse-domain identifier. */
  appId: string
  /** The folder of files that are installed with the client. In the repository, it is `resources/`. */
  clientResources: string
  userData: string
  apiOrigin: string
  /** The shell's `fetch`, which uses the system's proxy and certificates. */
  fetch: RepairMachine['fetch']
}

const isInstalled = (kind: ClientMachine['kind']) => kind === 'production' || kind === 'wandertuft'

const runSync = (file: string, args: string[]) =>
  execFileSync(file, args, { timeout: 1000, windowsHide: true, stdio: ['ignore', 'pipe', 'ignore'] })

/**
 * Returns the address of a developer's helper, or null. Both variables must be set: a token alone would be sent to the
 * installed service. It is also used in a preview, because builds run as previews on a developer's machine.
 */
function readDevSession({ kind, env }: ClientMachine) {
  const endpoint = env.VSL_DEV_HELPER_ENDPOINT
  const token = env.VSL_DEV_HELPER_TOKEN
  return !isInstalled(kind) && endpoint && token ? { endpoint, token } : null
}

/** Returns a function that finds the folder of the helper, the net core and their drivers. */
function createResourceDir(machine: ClientMachine, edition: Edition): () => string {
  const { kind, platform, env, clientResources } = machine
  if (isInstalled(kind) && platform === 'win32') {
    let found: string | undefined
    return () => (found ??= systemInstallResourcesDir(edition, { env, exists: existsSync, runSync }))
  }
  const folder = (!isInstalled(kind) && env.VSL_DEV_RESOURCE_DIR) || clientResources
  return () => folder
}

export type HelperService = ReturnType<typeof createHelperService>

/** Creates everything that the client needs for its helper on this machine. Called once in each run. */
export function createHelperService(machine: ClientMachine) {
  const { kind, platform, arch, env, version, apiOrigin, fetch } = machine
  const run = runProcess
  const clock = systemClock
  const lifecycle = createHelperLifecycle()
  const traces = createCommandTraces(platform, env)
  const edition = kind === 'wandertuft' ? secondEdition : mainEdition
  const resourceDir = createResourceDir(machine, edition)
  const logPaths = helperLogPaths({ platform, env, home: homedir() })
  const devSession = readDevSession(machine)
  const build = { apiOrigin, version, arch, edition }

  const smAppService = devSession ? null : loadSmAppService(platform, resourceDir)
  const identity = daemonIdentity(machine.appId)
  const macEvidence = createMacEvidence({
    platform,
    resourceDir,
    identity,
    socket: helperEndpoint('darwin'),
    daemonStatus: smAppService && (() => smAppService.daemonStatus(identity.plistName)),
    run,
  })
  const serviceState = (signal: AbortSignal) =>
    windowsServiceState(signal, { platform, env, resourceDir, run, traces })

  function installOnWindows(link: HelperLink): Installation {
    const repairMachine = { run, env, fetch, traces, installLog: logPaths.install }
    return createWindowsInstallation(link, {
      resourceDir,
      service: edition.service,
      serviceState,
      repair: isInstalled(kind)
        ? bindSystemRepair(repairMachine, build)
        : (helper, onProgress) => repairWindowsHelper(repairMachine, helper, onProgress),
      lifecycle,
      clock,
    })
  }

  function installOnMac(link: HelperLink): Installation {
    const { plistName } = identity
    const record = path.join(machine.userData, 'helper-registration.json')
    return createMacInstallation(link, {
      service: smAppService,
      plistName,
      registration:
        kind === 'development' ? undefined : createHelperRegistration(resourceDir(), plistName, record),
      evidence: macEvidence,
      lifecycle,
      clock,
    })
  }

  const install = platform === 'win32' ? installOnWindows : platform === 'darwin' ? installOnMac : undefined
  return {
    helperManager: createHelperManager({
      platform,
      appVersion: version,
      address: devSession ?? { endpoint: helperEndpoint(platform) },
      isDevSession: devSession !== null,
      install,
      lifecycle,
    }),
    lifecycle,
    resourceDir,
    logPaths,
    variant: edition.variant,
    traces,
    probes: createOptionalProbes(run),
    macEvidence,
    serviceState,
    isDeveloperIdSigned: () => isDeveloperIdSigned(smAppService),
    /** Whether missing programs can be downloaded from the platform. */
    canRestoreComponents: platform === 'win32' && isInstalled(kind),
    /** Returns the installer's address if only a new installation helps after this repair, else null. */
    reinstallUrl: (result: RepairResult) =>
      isInstallPathFailure(result) ? installerDownloadUrl(build) : null,
  }
}
