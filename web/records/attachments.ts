/** A file attached to a record, as the record lists it. */
export interface Attachment {
  /** The file's name as it was chosen. */
  ten: string
  url: string
  /** Its path in the file store. */
  duong: string
  /** Bytes. */
  co: number
  /** Upload time, ISO text. */
  ngay: string
  /** Name of the person who uploaded it, where that is kept. */
  nguoi?: string
}

/** Older entries have no path: by that alone they would all be one. */
export const isSameAttachment = (one: Partial<Attachment>, other: Partial<Attachment>) =>
  (one.duong || one.url) === (other.duong || other.url)
