// People's choice whether their position may be recorded during working time. Only the server writes the records.

export interface PositionNotice {
  phienBan: string
  tieuDe: string
  /** Paragraphs, with an empty line between them. */
  vanBan: string
}

/** One confirmation; nobody changes or deletes it. */
export interface PositionRecord {
  /** The record's code. */
  ma: string
  luaChon: 'agree' | 'withdraw'
  /** ISO time. */
  luc: string
  /** Version of the notice that the person had read. */
  phienBan: string
  /** What the person wrote with it. */
  yKien?: string
  app?: string
  /** The device: `id`, `ua`, `nenTang`, `phienBanApp`. */
  thietBi?: Record<string, string>
  /** SHA-256 over the record, the notice's text and the person's former record. */
  hash: string
}

/** The choice now in force. */
export interface PositionChoice {
  luaChon: PositionRecord['luaChon']
  /** Given under the notice that is in force now. */
  hopLe: boolean
  phienBan: string
  luc: string
  maBanGhi: string
  hash: string
}
