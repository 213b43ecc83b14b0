// The menu's "Giọng nói": on or off, how fast and how loud, and a try.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { openDialog } from '#components/dialog'
import { redraw } from '#components/screens'
import { toggleQuickMute } from '#danduong/guidance/guidance'
import { page } from '#danduong/page'
import { hasVoice, keepVoiceSettings, knowsVietnamese, voiceSettings, speak } from './speech'

/**
 * The change event comes when the slider is let go, not while it is dragged, so the device store
 * is written once per move. The shared voiceSettings object is altered in place, and speech reads
 * it for the next sentence. Rate affects the device's own voice only; recorded clips take just the
 * volume.
 */
const slider = (name: 'rate' | 'volume', label: string, min: number, max: number) =>
  html`<label class="form-label mt-3" for="voice-${name}">${label}</label>
    <input
      class="form-range"
      id="voice-${name}"
      type="range"
      min=${min}
      max=${max}
      step="0.1"
      .value=${String(voiceSettings[name])}
      @change=${({ target }: Event) => {
        voiceSettings[name] = Number((target as HTMLInputElement).value)
        keepVoiceSettings()
      }}
    />`

/**
 * The try button goes through the same speak() as the guidance, so it is disabled while the voice
 * is off, and a second press within the cooldown says nothing.
 */
export const openVoiceSettings = () =>
  openDialog({
    title: '🔊 Giọng nói',
    leaveOutside: true,
    guard: false,
    // A function, so that the redraw after toggling reads page.voiceEnabled afresh. The hint about
    // a missing Vietnamese voice stays away while the device's list of voices is still empty.
    body: () =>
      html`<button
          type="button"
          id="voiceToggleSwitch"
          class=${page.voiceEnabled ? 'btn btn-primary w-100 active' : 'btn btn-outline-secondary w-100'}
          role="switch"
          aria-checked=${page.voiceEnabled}
          @click=${() => {
            toggleQuickMute()
            redraw()
          }}
        >
          ${page.voiceEnabled ? '🔊 Đang đọc hướng dẫn' : '🔇 Đang tắt tiếng'}
        </button>
        ${slider('rate', 'Tốc độ đọc', 0.6, 1.6)} ${slider('volume', 'Âm lượng', 0.1, 1)}
        ${
          !hasVoice()
            ? html`<p class="text-danger mt-3 mb-0">Máy này không đọc được thành tiếng.</p>`
            : knowsVietnamese()
              ? nothing
              : html`<p class="mt-3 mb-0">
                  Máy chưa có giọng tiếng Việt: cài thêm trong Cài đặt → Chuyển văn bản thành giọng nói.
                </p>`
        }
        ${button('▶ Nghe thử', () => speak('Còn 100 mét, rẽ trái'), {
          look: 'btn btn-outline-secondary w-100 mt-3',
          disabled: !page.voiceEnabled,
        })}`,
  })
