import type { NetQualityRow } from '@vostrala/api/records/net'

interface LinkQualityMetric {
  key: 'rtt' | 'jitter' | 'loss'
  text: string
  /** Only set for the metrics that lower the member's grade. */
  tone: 'bad' | 'warn' | 'good' | ''
}

const metrics = [
  { key: 'rtt', field: 'rtt_ms', label: 'RTT 延迟', unit: ' ms' },
  { key: 'jitter', field: 'jitter_ms', label: '抖动', unit: ' ms' },
  { key: 'loss', field: 'loss_pct', label: '丢包率', unit: '%' },
] as const

const toneByGrade = ['', 'bad', 'warn', 'good'] as const

export function linkQualityMetrics(row: NetQualityRow | null | undefined): LinkQualityMetric[] {
  return metrics.map(({ key, field, label, unit }) => {
    const value = row?.[field]
    return {
      key,
      text: `${label} ${value == null ? '—' : value + unit}`,
      tone: row?.limited_by?.includes(key) ? (toneByGrade[row.grade ?? 0] ?? '') : '',
    }
  })
}
