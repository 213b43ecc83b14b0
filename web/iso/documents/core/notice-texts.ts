// What a notice says of a document that goes on.
import type { IsoDocument, Notice } from '#records/iso-documents'

const texts = {
  submit: ['👀 ISO: Tài liệu chờ bạn xem xét', 'gửi bởi', 'đã ký số bởi'],
  review_pass: ['✅ ISO: Tài liệu chờ bạn phê duyệt', 'đã xác nhận xem xét bởi', 'đã ký xác nhận xem xét bởi'],
  approve: ['🎉 ISO: Tài liệu đã được ban hành', 'ban hành bởi', 'đã ký số ban hành bởi'],
  taken_back: ['↩️ ISO: Tài liệu không còn chờ bạn', 'rút lại bởi', ''],
  back: ['↩️ ISO: Tài liệu bị trả về', 'trả về bởi', ''],
} as const
export type Told = keyof typeof texts

type Text = Pick<Notice, 'title' | 'content'>
type Named = Pick<IsoDocument, 'docCode' | 'title'>

export function noticeText(what: Told, { docCode = '', title: name = '' }: Named, by: string, signed = false): Text {
  const [title, plain, withSignature] = texts[what]
  return { title, content: `${docCode} — ${name} (${signed ? withSignature : plain} ${by})` }
}
