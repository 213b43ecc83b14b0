// What goes to the AI gateway and comes back.

export interface AiRequest {
  /** The calling application: "kiemsoatvanban", "hosomuasam", "vpp" … */
  app: string
  system?: string
  text?: string
  files?: { mimeType: string; base64: string }[]
  /** The answer's text is to be one JSON document. */
  json?: boolean
  useSearch?: boolean
  /** The beginning of the text, where parallel requests have it in common. */
  textShared?: string
  /** Only makes `textShared` known; nobody reads the answer. */
  warm?: boolean
  maxOutputTokens?: number
  thinkingBudget?: number
}

export interface AiAnswer {
  text: string
  /** "MAX_TOKENS": the answer was cut off. */
  finishReason?: string
  model?: string
}
