// Where the person stands among the company's lots, in words: the coordinates stay on the device.
import type { Plot } from '#records/plots'
import type { NoPosition } from '#utils/offline/evidence'
import { centroid, containsPoint, metresBetween, nearestEdge, type Point } from '#utils/map/geo'
import { modules } from '#utils/modules'
import { round, showNumber } from '#utils/numbers'
import { pointLabel } from '#utils/map/reception-points'
import { unaccentedWords } from '#utils/text'

/** "Tôi đang ở lô nào?", "vị trí của tôi", "lô gần đây nhất": of the folded question. */
const ASKS_PLACE =
  /\b(dang|dung) (dung )?(o|tai|trong) (dau|(lo|vuon|doi|cho|vi tri) nao)\b|\bvi tri (cua )?(toi|minh|em|hien tai|may)\b|\b(lo|vuon|doi) (nao )?(o )?gan (day|toi|minh|em)\b|\b(day|cho nay) la (lo|vuon|doi) nao\b/

/** Only so many are measured to their outline: those with the nearest centres. */
const MAX_MEASURED = 30
const FAR_METRES = 3000 // metres
const VAGUE_METRES = 50

interface Near {
  name: string
  metres: number
}

function nameOf({ name, code, team, to }: Plot) {
  const where = [team, to && pointLabel(to)].filter(Boolean).join(', ')
  return `lô ${name || code || '?'}${where && ` (${where})`}`
}

function showMetres(metres: number) {
  const whole = Math.round(metres)
  return whole < 1000 ? `${whole} m` : `${showNumber(round(whole / 1000, 1))} km`
}

/** `accuracy` in metres. */
export function describePlace(plots: readonly Plot[], here: Point, accuracy: number): string {
  let home = ''
  const byCentre: { plot: Plot; metres: number }[] = []
  for (const plot of plots) {
    const centre = centroid(plot.geometry)
    const metres = centre ? metresBetween(centre, here) : NaN
    if (!Number.isFinite(metres)) continue
    if (!home && containsPoint(plot.geometry, here)) home = nameOf(plot)
    byCentre.push({ plot, metres })
  }
  const measured = byCentre
    .sort((a, b) => a.metres - b.metres)
    .slice(0, MAX_MEASURED)
    .map(({ plot, metres }): Near => ({
      name: nameOf(plot),
      metres: nearestEdge(plot.geometry, here)?.distance ?? metres,
    }))
    .sort((a, b) => a.metres - b.metres)
  // A lot may lie in several pieces: it is named once.
  const others = measured.filter(
    ({ name }, at) => name !== home && measured.findIndex((one) => one.name === name) === at,
  )
  const near = others
    .slice(0, 3)
    .map(({ name, metres }) => `${name} cách ~${showMetres(metres)}`)
    .join('; ')
  const outside = () => {
    const strange = (measured[0]?.metres ?? 0) > FAR_METRES ? ' — có thể không ở trong vườn cây công ty' : ''
    return `ngoài ranh giới lô${near && `; gần nhất: ${near}${strange}`}`
  }
  const place = home ? `đang ở TRONG ${home}${near && `; lô lân cận: ${near}`}` : outside()
  const vague = accuracy > VAGUE_METRES ? ' (lớn — kết quả có thể lệch sang lô bên cạnh)' : ''
  return `${place}; sai số GPS ±${accuracy} m${vague}`
}

/** Nothing for a question that does not ask for it. `status` shows what is going on. */
export async function viTriLo(question: string, status: (text: string) => void): Promise<{ moTa: string } | undefined> {
  const { EudrPlots } = modules
  if (!ASKS_PLACE.test(unaccentedWords(question)) || !navigator.geolocation || !EudrPlots) return undefined
  status('Đang lấy vị trí của máy — bấm "Cho phép" nếu trình duyệt hỏi…')
  try {
    const { takePosition } = await import('#utils/offline/evidence')
    const [fix, plots] = await Promise.all([
      takePosition({ timeout: 20_000, maximumAge: 30_000 }).catch((error: unknown) => error as NoPosition),
      EudrPlots.ensureLoaded().catch((): Plot[] => []),
    ])
    if (fix instanceof Error)
      return {
        moTa:
          fix.reason === 'denied'
            ? 'người dùng ĐÃ TỪ CHỐI quyền định vị trên trình duyệt (mở lại trong cài đặt trang)'
            : 'không lấy được vị trí GPS (tín hiệu yếu hoặc quá lâu) — thử lại ở chỗ thoáng',
      }
    const drawn = plots.filter(({ geometry }) => geometry)
    if (!drawn.length) return { moTa: 'chưa tải được bản đồ ranh giới lô trên máy này' }
    return { moTa: describePlace(drawn, fix, Math.max(1, fix.acc)) }
  } catch (error) {
    console.warn('[Trợ lý AI] vị trí:', error)
    return undefined
  }
}
