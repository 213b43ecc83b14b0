// A corrected text in pieces: kept and inserted ones are the new text, kept and deleted ones the old.

export interface Segment {
  loai: 'giu' | 'xoa' | 'them'
  text: string
  /** The edit's index; -1 for kept text. */
  sua: number
}

export const vanBanSauSua = (segments: Segment[]) =>
  segments.map(({ loai, text }) => (loai === 'xoa' ? '' : text)).join('')
