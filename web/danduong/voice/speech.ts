// What the page says aloud: recorded clips where there are some, else the device's own voice.
import { page } from '#danduong/page'
import { publish } from '#utils/modules'
import { SPEECH_COOLDOWN } from '#danduong/constants'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { pronounceLotName } from './spoken'

const CLIPS = 'audio/danduong/'
const VOICE_SETTINGS = 'ddGiongNoi'
/** A turn does not wait for the list of clips: a network that is there but gives nothing would silence the drive. */
const CLIPS_PATIENCE = 400

/** How it sounds, as the person set it. */
export const voiceSettings = { rate: 1, volume: 1, ...deviceValue<{ rate?: number; volume?: number }>(VOICE_SETTINGS) }
export const keepVoiceSettings = () => keepOnDevice(VOICE_SETTINGS, voiceSettings)

/** Sentences with a recorded clip, by their text. */
let clips: Promise<Record<string, string>> | undefined
async function loadClips(): Promise<Record<string, string>> {
  try {
    const response = await fetch(`${CLIPS}ds.json`)
    return response.ok ? ((await response.json()) as Record<string, string>) : {}
  } catch {
    clips = undefined // tried again with the next sentence
    return {}
  }
}

let began = -Infinity
let playing: HTMLAudioElement | undefined

/** A sentence that comes now is left out: another one has only just begun. */
export const isSpeaking = () => Date.now() - began < SPEECH_COOLDOWN
export const maySpeak = () => page.voiceEnabled && !isSpeaking()

export function speak(text: string) {
  const sentence = text?.trim()
  if (!sentence || !maySpeak()) return
  began = Date.now()
  void say(sentence)
}

async function say(sentence: string) {
  try {
    const late = new Promise<Record<string, string>>((done) => setTimeout(done, CLIPS_PATIENCE, {}))
    const clip = (await Promise.race([(clips ??= loadClips()), late]))[sentence]
    playing?.pause()
    globalThis.speechSynthesis?.cancel()
    if (clip) {
      playing = new Audio(CLIPS + clip)
      playing.volume = voiceSettings.volume
      return await playing.play()
    }
  } catch (error) {
    console.warn('[Giọng nói]', error)
  }
  synthesize(sentence)
}

export const hasVoice = () => 'speechSynthesis' in globalThis
const vietnamese = () => speechSynthesis.getVoices().find(({ lang }) => /^vi\b/i.test(lang.replace('_', '-')))
/** False once the device has told its voices, and none is Vietnamese. */
export const knowsVietnamese = () => hasVoice() && (!speechSynthesis.getVoices().length || !!vietnamese())

function synthesize(sentence: string) {
  if (!hasVoice()) return
  try {
    const words = new SpeechSynthesisUtterance(sentence)
    Object.assign(words, { lang: 'vi-VN', rate: voiceSettings.rate, volume: voiceSettings.volume })
    const voice = vietnamese()
    if (voice) words.voice = voice
    speechSynthesis.speak(words)
  } catch (error) {
    console.warn('[Giọng nói]', error)
  }
}

const toPoint = () => page.selectedLot?.kind === 'diemgiao'

export const speakStartNavigation = (lotName: string) =>
  speak(toPoint() ? 'Bắt đầu dẫn đường đến điểm tiếp nhận' : `Bắt đầu dẫn đường đến ${pronounceLotName(lotName)}.`)
/** No later fix would say it again: it waits for the sentence before it. */
export function speakArrival(lotName: string) {
  const text = toPoint() ? 'Đã tới điểm tiếp nhận' : `Bạn đã đến ${pronounceLotName(lotName)}. Kết thúc dẫn đường.`
  if (isSpeaking()) setTimeout(speak, began + SPEECH_COOLDOWN - Date.now(), text)
  else speak(text)
}

publish({ speak, isSpeaking, speakStartNavigation, speakArrival })
