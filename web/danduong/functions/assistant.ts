// The menu's "Trợ lý AI": answers about the way, the position and the lots by itself, also offline; other questions go
// to the company's AI with what the page knows.
import { html, nothing } from 'lit-html'
import { openDialog } from '#components/dialog'
import { drawNow, redraw, typed } from '#components/screens'
import { page } from '#danduong/page'
import { goToPlace } from '#danduong/trips/history'
import { type Place, placeOf } from '#danduong/trips/log'
import { calculateDistance } from '#danduong/routing/geometry'
import { searchLots } from '#danduong/search/lot-index'
import type { SearchResult } from '#danduong/search/results'
import { getLotId } from '#danduong/map/lots'
import { formatDistance, formatTime } from '#danduong/turns/words'
import { voiceToLotQuery } from '#danduong/voice/spoken'
import { unaccented } from '#utils/text'
import { ownCoordinates, nearLot } from './where'

interface Answer {
  text: string
  /** Destinations that it names. */
  places?: Place[]
}
interface Line extends Answer {
  mine?: true
}

/**
 * A list, so that flatMap can drop a lot without a centre: there is nowhere to lead to, and it
 * gets no button. The lot id is set only when the search result carries its map feature.
 */
const placeOfLot = ({ name, farm, center, f }: SearchResult): Place[] =>
  center ? [placeOf({ name, farm, center, lotId: f ? getLotId(f) : undefined })] : []

const HELP = 'Hỏi được: “tôi đang ở đâu”, “còn bao xa”, “lô gần nhất”, “lô 2.1 ở đâu”.'

/** What the page knows without anybody's help. */
function ownAnswer(question: string): Answer | undefined {
  // The patterns below are written without accents, so they are tested against the stripped
  // question. They are tried from top to bottom and the first match answers.
  const asked = unaccented(question)
  const at = page.currentPosition
  if (/dang o dau|vi tri cua toi|o cho nao/.test(asked))
    return {
      text: at ? `Bạn ở ${nearLot() || 'ngoài vườn'}, tọa độ ${ownCoordinates()}.` : 'Chưa có vị trí — bật định vị.',
    }
  // "bao" is optional: "còn xa", "còn bao xa" and "còn bao lâu" all match, as does "mấy giờ tới".
  if (/con (bao )?(xa|lau)|may gio (toi|den)/.test(asked)) {
    const lot = page.selectedLot
    if (!lot || !at) return { text: lot ? 'Chưa có vị trí của bạn.' : 'Chưa chọn nơi đến.' }
    // lot.center holds latitude before longitude, so spreading it fills the last two arguments in
    // the right order. The distance is a straight line, and the time is worked out from that same
    // distance, which is why the sentence says so.
    const away = calculateDistance(at.latitude, at.longitude, ...lot.center)
    return { text: `Đến ${lot.name} còn khoảng ${formatDistance(away)} đường chim bay, chừng ${formatTime(away)}.` }
  }
  const isNear = /gan (day|nhat|toi)|quanh day/.test(asked)
  const query = isNear ? '' : voiceToLotQuery(question)
  // Without a digit the question is not taken for one about a lot, and undefined hands it on to
  // aiAnswer. "lô 2.1 ở đâu" has digits and is looked up here.
  if (!isNear && !/\d/.test(query)) return undefined
  const lots = searchLots(query).slice(0, 3)
  // No result for a question about nearness is put down to a missing position. For a named lot it
  // means that this function has no answer, so the AI is asked.
  if (!lots.length) return isNear ? { text: 'Chưa có vị trí của bạn.' } : undefined
  return {
    text: lots.map(({ label, info }) => `${label}: ${info}`).join('\n'),
    places: lots.flatMap(placeOfLot),
  }
}

async function aiAnswer(question: string): Promise<Answer> {
  // Without a signed-in user or a network the reply is an ordinary answer, not an error, and it
  // lists what can be asked anyway.
  if (!page.currentUser || !navigator.onLine) return { text: `Câu này cần đăng nhập và có mạng. ${HELP}` }
  // Imported here, so the gateway is loaded only once a question really needs it.
  const { askAi } = await import('#utils/server/ai-gateway')
  // The facts travel as JSON next to the question. JSON.stringify leaves out noiDen when no lot is
  // selected. Earlier lines of the talk are not sent, so each question has to stand by itself.
  const { text } = await askAi({
    app: 'danduong',
    system:
      'Bạn giúp tài xế và công nhân đi trong vườn cao su. Trả lời ngắn, tiếng Việt, chỉ dựa vào dữ kiện được cho; không biết thì nói không biết.',
    text: JSON.stringify({
      cauHoi: question,
      viTri: ownCoordinates(),
      gan: nearLot(),
      noiDen: page.selectedLot?.name,
      dangDanDuong: page.isNavigating,
    }),
    maxOutputTokens: 400,
  })
  return { text: text || HELP }
}

/**
 * Kept outside the dialog: the talk is still there when it is opened again, and is gone when the
 * page is reloaded.
 */
const lines: Line[] = []
let thinking = false

async function put() {
  const question = typed('assistantText')
  // An empty question is ignored, and so is a second one while the first is being answered;
  // otherwise answers could arrive out of order.
  if (!question || thinking) return false
  ;(document.getElementById('assistantText') as HTMLInputElement).value = ''
  lines.push({ text: question, mine: true })
  thinking = true
  redraw()
  try {
    // ownAnswer comes first, and aiAnswer runs only when it returned undefined. A failure of
    // either ends in the catch, which adds a line so that no question stays without a reply.
    lines.push(ownAnswer(question) ?? (await aiAnswer(question)))
  } catch (error) {
    console.warn('[Trợ lý]', error)
    lines.push({ text: `Chưa trả lời được câu này. ${HELP}` })
  } finally {
    thinking = false
    // Drawn at once and not merely requested, because the scroll on the next line has to reckon
    // with the height of the new answer.
    drawNow()
    document.getElementById('assistantText')?.scrollIntoView({ block: 'end' })
  }
  return false // the dialog stays open
}

export const openAssistant = () =>
  openDialog({
    title: '🤖 Trợ lý AI',
    guard: false,
    cancel: 'Đóng',
    body: (dialog) =>
      html`<div class="dd-talk" aria-live="polite">
          ${lines.length ? nothing : html`<p>${HELP}</p>`}
          ${lines.map(
            ({ text, mine, places = [] }) =>
              html`<div class=${mine ? 'mine k-lines' : 'k-lines'}>${text}</div>
                ${places.map(
                  (place) =>
                    html`<button
                      type="button"
                      class="btn btn-sm btn-outline-secondary"
                      @click=${() => {
                        dialog.close()
                        goToPlace(place)
                      }}
                    >
                      🧭 Đến ${place.name}
                    </button>`,
                )}`,
          )}
          ${thinking ? html`<p role="status">Đang nghĩ…</p>` : nothing}
        </div>
        <label class="form-label mt-2" for="assistantText">Câu hỏi</label>
        <input class="form-control" id="assistantText" autocomplete="off" />`,
    save: { label: 'Hỏi', run: put },
  })
