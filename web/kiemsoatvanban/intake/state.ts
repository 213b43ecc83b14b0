// Where the intake of a document stands, and which of its views is in front.

export const intake = {
  /** `open`: a file is there, without anything to show; `scan`: only the AI can read it. */
  step: 'empty' as 'empty' | 'open' | 'scan' | 'shown',
  /** The pages of a PDF, or the text with its citations. */
  viewer: 'analysis' as 'original' | 'analysis',
}
