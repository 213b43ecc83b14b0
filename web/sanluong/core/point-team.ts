// The team of a reception point on a day. A station's documents may name another one, or none: a tapper's former team, or a slip.
interface OfPoint {
  ngay: string
  idphongban?: string
  idbophan?: string
}

/**
 * Gives each record of a point the team that most weighings of its point name that day; of several equally frequent
 * ones the first. Latex of one point, weighed and handed over, would not meet otherwise, and others would be paid for it.
 */
export function pointTeams(weighings: readonly OfPoint[]) {
  const counts = new Map<string, Map<string, number>>()
  for (const { ngay, idphongban: team, idbophan } of weighings) {
    if (!team || !idbophan) continue
    const key = `${ngay}|${idbophan}`
    const known = counts.get(key) ?? new Map<string, number>()
    counts.set(key, known.set(team, (known.get(team) ?? 0) + 1))
  }
  const teams = new Map(
    [...counts].map(([key, found]) => {
      const [[team]] = [...found].sort(([a, many], [b, few]) => few - many || (a < b ? -1 : 1)) as [[string, number]]
      return [key, team]
    }),
  )
  return <One extends OfPoint>(one: One): One => {
    const team = one.idbophan && teams.get(`${one.ngay}|${one.idbophan}`)
    return team && team !== one.idphongban ? { ...one, idphongban: team } : one
  }
}
