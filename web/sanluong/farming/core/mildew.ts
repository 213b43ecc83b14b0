// Mornings on which powdery mildew spreads: mild and damp before nine o'clock.

/** Lists of the same length, by hour; local times `YYYY-MM-DDTHH:MM`. */
export interface HourlyForecast {
  time: readonly string[]
  temperature_2m: readonly (number | null)[]
  relative_humidity_2m: readonly (number | null)[]
}
export interface RiskDay {
  ngay: string
  /** Very damp. */
  cao: boolean
}

export function riskDays({ time, temperature_2m, relative_humidity_2m }: HourlyForecast): RiskDay[] {
  const days = new Map<string, boolean>()
  time.forEach((moment, at) => {
    const [warmth, damp] = [temperature_2m[at], relative_humidity_2m[at]]
    if (typeof warmth !== 'number' || typeof damp !== 'number') return
    if (Number(moment.slice(11, 13)) >= 9 || warmth < 20 || warmth > 28 || damp < 80) return
    const day = moment.slice(0, 10)
    days.set(day, damp >= 90 || !!days.get(day))
  })
  return [...days].sort(([a], [b]) => (a < b ? -1 : 1)).map(([ngay, cao]) => ({ ngay, cao }))
}
