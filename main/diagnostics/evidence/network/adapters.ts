/*
 * Joins the shared opening to the adapter script once, at module load, and runs that text under an
 * eight-second limit per call.
 */
import type { Fields } from '../../shapes'
import { encodedScriptOpening, runEncodedPowerShell, type EvidenceMachine } from '../encoded-powershell'
import { adaptersScript } from './adapters.ps1'

const LIMIT_MS = 8000

export const windowsAdapterScript = encodedScriptOpening() + adaptersScript

export const adapterProvenance = (signal: AbortSignal, machine: EvidenceMachine): Promise<Fields> =>
  runEncodedPowerShell(windowsAdapterScript, signal, LIMIT_MS, machine)
