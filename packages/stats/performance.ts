import { onCLS, onFCP, onINP, onLCP, onTTFB, type Metric } from 'web-vitals'

/** Measures the page's speed. Reports each value separately, under the collector's name for it: `{ lcp: 812.4 }`. */
export function startPerformance(report: (measured: Record<string, number>) => void) {
  const pass = ({ name, value }: Metric) => report({ [name.toLowerCase()]: value })
  for (const watch of [onCLS, onFCP, onINP, onLCP, onTTFB]) watch(pass)
}
