// Lots that are made of several tanks share them: whether one more lot can be made shows only when all of them are asked.

export interface Drawn {
  kg: number
  tanks: readonly string[]
}

/**
 * What each lot gets when it may take from any of its tanks and those before it have theirs, kg. `rubberIn`: the most that a
 * tank gives.
 */
export function shared(lots: readonly Drawn[], rubberIn: (tank: string) => number): number[] {
  const tanks = new Map<string, { free: number; taken: Map<Drawn, number> }>()
  function at(name: string) {
    const known = tanks.get(name) ?? { free: rubberIn(name), taken: new Map<Drawn, number>() }
    tanks.set(name, known)
    return known
  }
  const add = (name: string, lot: Drawn, kg: number) => {
    const { taken } = at(name)
    const now = (taken.get(lot) ?? 0) + kg
    if (now > 0) taken.set(lot, now)
    else taken.delete(lot)
  }

  /** From the nearest tank that has some left; lots on the way there change over to another of their tanks. */
  function draw(lot: Drawn, kg: number): number {
    const asked = new Map<string, Drawn>()
    const leaves = new Map<Drawn, string>()
    const waiting = [lot]
    for (const one of waiting)
      for (const name of one.tanks) {
        if (asked.has(name)) continue
        asked.set(name, one)
        const { free, taken } = at(name)
        if (free >= 1) return take(name, Math.min(kg, free))
        for (const other of taken.keys())
          if (other !== lot && !leaves.has(other)) {
            leaves.set(other, name)
            waiting.push(other)
          }
      }
    return 0

    function take(last: string, most: number) {
      const way: [name: string, lot: Drawn][] = []
      for (let name: string | undefined = last; name !== undefined; name = leaves.get(way.at(-1)![1]))
        way.push([name, asked.get(name)!])
      const moved = way.slice(0, -1).map(([, other]) => at(leaves.get(other)!).taken.get(other)!)
      const amount = Math.min(most, ...moved)
      at(last).free -= amount
      for (const [name, other] of way) {
        add(name, other, amount)
        const left = leaves.get(other)
        if (left !== undefined) add(left, other, -amount)
      }
      return amount
    }
  }

  return lots.map((lot) => {
    let got = 0
    for (let more = 1; more > 0 && lot.kg - got >= 1; got += more) more = draw(lot, lot.kg - got)
    return got
  })
}
