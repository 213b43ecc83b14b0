// Speech recognition where the browser has it: its kind and its two names.

export interface Recogniser {
  lang: string
  continuous: boolean
  interimResults: boolean
  maxAlternatives: number
  start: () => void
  /** Ends it; what was heard so far still comes as a result. */
  stop: () => void
  abort: () => void
  /** All results of this recogniser; those from `resultIndex` on are new. */
  onresult: (event: {
    resultIndex: number
    results: ArrayLike<ArrayLike<{ transcript: string }> & { isFinal: boolean }>
  }) => void
  onerror: (event: { error: string }) => void
  onend: () => void
}
declare global {
  var SpeechRecognition: (new () => Recogniser) | undefined
  var webkitSpeechRecognition: (new () => Recogniser) | undefined
}

export const recogniser = () => globalThis.SpeechRecognition ?? globalThis.webkitSpeechRecognition
