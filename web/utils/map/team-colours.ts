// One colour for each production team, the same on every map and chart whichever other teams are shown.
import { teams } from '#records/teams'
import { publish } from '#utils/modules'
import { unaccented } from '#utils/text'

// Apart from each other, and legible on white as well as on satellite pictures.
const colours = ['#d9480f', '#a06a00', '#1971c2', '#0b8a7a', '#c2255c', '#7048e8']

/** "Đội sản xuất Veloa", "NT Veloa", "Đội SX Veloa" and "VA" are one team. */
const bare = (name: string) => unaccented(name).replace(/^(doi san xuat|doi sx|doi|nong truong|nt)\s+(?=\S)/, '')

const known = new Map<string, string>()
for (const [at, names] of Object.entries(teams).entries())
  for (const one of names) known.set(bare(one), colours[at] ?? mixed(bare(names[1])))

/** For a team that came later: its name alone decides. */
function mixed(name: string) {
  let hash = 2166136261
  for (const sign of name) hash = Math.imul(hash ^ sign.codePointAt(0)!, 16777619) >>> 0
  const [hue, light] = [hash % 360, 0.36 + ((hash >>> 12) % 3) * 0.07]
  const part = (turn: number) => {
    const at = (turn + hue / 30) % 12
    const value = light - 0.62 * light * Math.max(-1, Math.min(at - 3, 9 - at, 1))
    return Math.round(value * 255)
      .toString(16)
      .padStart(2, '0')
  }
  return `#${part(0)}${part(8)}${part(4)}`
}

export const MauDoi = {
  /** The team's colour, by its name as a page knows it. */
  of: (name: unknown): string => {
    const team = bare(String(name ?? ''))
    let colour = known.get(team)
    if (!colour) known.set(team, (colour = mixed(team)))
    return colour
  },
}

publish({ MauDoi })
