// Searching by voice: the button beside the field, the overlay while it listens, and what a sentence does.
import { toggleQuickMute, cancelNavigation } from '#danduong/guidance/guidance'
import { closeRouteOptions } from '#danduong/guide'
import { centerOnMyLocation } from '#danduong/position/marker'
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { redraw } from '#components/screens'
import { page } from '#danduong/page'
import { searchFromTo, openResult, searchFor } from '#danduong/search/search-bar'
import { hideResults, showResults, writeSearch } from '#danduong/search/found'
import { searchLots } from '#danduong/search/lot-index'
import { hasSaidNumbers } from '#danduong/search/lot-search'
import { timTrongO } from '#danduong/search/place-store'
import { laCauDiemGiao, laCauTruSo, namesPoint } from '#danduong/search/places'
import { goToRouteSelection } from '#danduong/search/popups'
import { splitFromTo } from '#danduong/search/words'
import { showToast } from '#danduong/toast'
import { teams } from '#records/teams'
import { type Recogniser, recogniser } from '#utils/page/speech-recognition'
import { unaccented } from '#utils/text'
import { publish } from '#utils/modules'
import { noteHeard } from './heard'
import { lotsHeard } from './heard-lots'
import { speak } from './speech'
import { convertVoiceToLotName, pronounceLotName, spokenEnd, spokenPoint, voiceToLotQuery } from './spoken'

/**
 * The recogniser now at work, and also the switch of the overlay. Each recogniser compares itself
 * with it to learn whether it was closed.
 */
let listening: Recogniser | undefined
/**
 * What has been understood so far, for the overlay; it may still change until the result is final.
 */
let partly = ''

const reasons: Record<string, string> = {
  network: 'Nhận giọng nói cần mạng — hãy gõ tên lô',
  'service-not-allowed': 'Máy không cho nhận giọng nói — hãy gõ tên lô',
  'not-allowed': 'Chưa cho phép dùng micro — bật trong cài đặt của trình duyệt',
  'audio-capture': 'Không có micro',
  'no-speech': 'Chưa nghe thấy gì — bấm 🎤 rồi nói lại',
}

function startVoiceSearch() {
  const Make = recogniser()
  if (!Make) return showToast('Máy này không nhận được giọng nói — hãy gõ tên lô')
  // A second press starts afresh: the running recogniser is dropped before the new one is made.
  stopListening()
  const mine = new Make()
  Object.assign(mine, { lang: 'vi-VN', interimResults: true, maxAlternatives: 1 })
  let said = ''
  mine.onresult = ({ results }) => {
    const last = results[results.length - 1]
    partly = last?.[0]?.transcript ?? ''
    // Interim results only move the text in the overlay; without a final one nothing is carried
    // out.
    if (last?.isFinal) said = partly
    redraw()
  }
  mine.onerror = ({ error }) => {
    // 'aborted' follows from `stopListening`, so it is no failure to tell the user about.
    if (error !== 'aborted') showToast(reasons[error] ?? 'Chưa nghe rõ — thử lại', 4000)
  }
  mine.onend = () => {
    if (listening !== mine) return // somebody closed it
    listening = undefined
    redraw()
    // Only after the end, when the overlay is gone and the microphone no longer hears the spoken
    // answer.
    if (said) obeySentence(said)
  }
  listening = mine
  partly = ''
  redraw()
  // `start` can throw, and the overlay is already open by then, so it has to be taken down again.
  try {
    mine.start()
  } catch (error) {
    console.warn('[Giọng nói]', error)
    stopListening()
  }
}
function stopListening() {
  const open = listening
  // Cleared before `abort`, so that the `onend` of the closed recogniser sees it is no longer the
  // current one and does not obey a half-heard sentence.
  listening = undefined
  open?.abort()
  redraw()
}

function stopGuidance() {
  closeRouteOptions()
  cancelNavigation()
}
/**
 * Pattern, name for the log, and action. The patterns are written without accents and match at the
 * start of a sentence. The two sound commands look at `voiceEnabled` first, because a bare toggle
 * would turn the sound on when asked to turn it off twice.
 */
const commands: [RegExp, string, () => unknown][] = [
  [/^(dung|ket thuc|huy|tat) (dan duong|chi duong)/, 'dừng dẫn đường', stopGuidance],
  [/^(vi tri cua toi|toi dang o dau)/, 'vị trí của tôi', () => centerOnMyLocation()],
  [/^(tat|im) (tieng|giong|lang)/, 'tắt tiếng', () => page.voiceEnabled && toggleQuickMute()],
  [/^(bat|mo) (tieng|giong)/, 'bật tiếng', () => page.voiceEnabled || toggleQuickMute()],
]

/** Does what a sentence asks. */
export function obeySentence(text: string) {
  const plain = unaccented(text)
  // Commands go first, then "from – to", then offices and reception points, and last the lots. A
  // sentence goes no further than the first that fits.
  const command = commands.find(([pattern]) => pattern.test(plain))
  if (command) {
    noteHeard(text, '', command[1])
    return void command[2]()
  }
  const way = splitFromTo(text)
  if (way) {
    noteHeard(text, '', `từ ${way[0]} đến ${way[1]}`)
    return searchFromTo(spokenEnd(way[0]), spokenEnd(way[1]))
  }
  if (laCauTruSo(text) || laCauDiemGiao(text) || namesPoint(text)) {
    const [place] = timTrongO(laCauTruSo(text) ? text.toLowerCase() : spokenPoint(text))
    // If no such place is found, the sentence is still tried as a lot.
    if (place?.kind) {
      noteHeard(text, text.toLowerCase(), place.name)
      return openResult(place)
    }
  }
  findSpokenLot(text)
}

function findSpokenLot(text: string) {
  const { query, results, isOpen } = lotsHeard(text, searchLots)
  const [best, next] = results
  // A result marked `near` counts as not found, but the field is still searched so that there is
  // something to choose from.
  if (!best || best.near) {
    noteHeard(text, query, 'không tìm thấy')
    searchFor(query || text)
    speak('Không tìm thấy lô này')
    return showToast(`Nghe: “${text}” — không tìm thấy lô`, 4000)
  }
  // Both readings of the number exist, so the combined list is shown as it is; a new search for
  // `query` could miss the lots of the other reading.
  if (isOpen) {
    noteHeard(text, query, `${results.length} lô đọc giống nhau`)
    writeSearch(query)
    showResults({ results, more: 0 })
    speak('Có nhiều lô trùng số, mời chọn trong danh sách')
    return showToast(`Nghe: “${text}” — chọn lô trong danh sách`, 4000)
  }
  const named = convertVoiceToLotName(query)
  // A tie for the best score is left to the user, unless the first one bears exactly the name that
  // was said.
  const same = next && next.score === best.score && best.name !== named
  // Counts the best one too: scores of 9, 9 and 7 are noted as 2 lots.
  const alike = results.filter(({ score }) => score === best.score).length
  noteHeard(text, query, same ? `${alike} lô trùng số` : best.label)
  if (same) {
    searchFor(query)
    speak('Có nhiều lô trùng số, mời chọn trong danh sách')
    return showToast(`Nghe: “${text}” — chọn lô trong danh sách`, 4000)
  }
  // Numbers were said that the best lot does not have: it is offered in a list and no route is
  // begun. Sentences without digits skip this.
  if (/\d/.test(query) && !hasSaidNumbers(query, best)) {
    searchFor(query)
    speak('Không có đúng lô này, mời chọn trong danh sách')
    return showToast(`Nghe: “${text}” — không có đúng lô này, xem lô gần giống`, 4000)
  }
  showToast(`Nghe: “${text}”`)
  // Without `f` there is nothing to hand to the route selection, so it is opened as an ordinary
  // result.
  if (!best.f) return openResult(best)
  hideResults() // of a search before
  writeSearch(best.label ?? best.name)
  speak(pronounceLotName(best.name))
  goToRouteSelection(best.f)
}

/**
 * Where speech cannot be recognised, the button is left out altogether.
 */
export const voiceButton = () =>
  recogniser() ? button('🎤', startVoiceSearch, { title: 'Tìm bằng giọng nói' }) : nothing

/**
 * Drawn anew with each `redraw`, which is why the handlers above call it after changing
 * `listening` or `partly`.
 */
export const listeningView = () =>
  listening
    ? html`<div class="dd-arrived" id="voiceOverlay" role="dialog" aria-label="Đang nghe">
        <span aria-hidden="true">🎤</span>
        <strong>${partly || 'Đang nghe…'}</strong>
        <div>Nói, ví dụ: “Đi đến lô ${Object.keys(teams)[0]}-109”</div>
        <button type="button" class="btn btn-outline-secondary" @click=${stopListening}>Hủy</button>
      </div>`
    : nothing

publish({ voiceToLotQuery, convertVoiceToLotName, pronounceLotName })
