import type { RendererDiagnosticEvent } from '../../../bridge'
import { bridge } from '../bridge'
import { inBackground } from './machine'

type Route = Extract<RendererDiagnosticEvent, { kind: 'http' }>['route']

const routes: [RegExp, Route][] = [
  [/^\/auth\/(login|sms-code|client-online)/, 'login'],
  [/^\/rooms\/\d+\/net\/lease$/, 'lease'],
  [/^\/rooms\/\d+\/net\/report$/, 'heartbeat'],
  [/^\/rooms\/\d+\/net\/quality$/, 'quality'],
  [/^\/rooms(\/\d+(\/(join|leave))?)?$/, 'room'],
]

export const classifyRoute = (path: string): Route =>
  routes.find(([pattern]) => pattern.test(path))?.[1] ?? 'other'

export function sendDiagnosticEvent(event: RendererDiagnosticEvent): void {
  inBackground(() => bridge().app.diagnosticEvent(event))
}
