// E-mail: through the company's mail server, or into the outbox.
import type { Backend } from '#backend/services'
import type { IdentityMail } from '#backend/identity/contract'
import { settings } from '#utils/settings'
import { putInOutbox } from './outbox'

export interface Mail {
  to: string | string[]
  subject: string
  text: string
}

/** `MAIL_SERVER` (`smtps://user:password@host`) and `MAIL_FROM` name the mail server; a letter it refuses is an error. */
export async function sendMail(backend: Backend, { to, subject, text }: Mail): Promise<void> {
  const server = process.env.MAIL_SERVER
  if (!server) return putInOutbox(backend, { kind: 'mail', to: [to].flat(), title: subject, text })
  const { createTransport } = await import('nodemailer')
  await createTransport(server).sendMail({ from: process.env.MAIL_FROM, to, subject, text })
}

/** The identity service's own letter, with a code for a new password. */
export function sendPasswordLetter(backend: Backend, { to, code }: IdentityMail) {
  const text = `Mã đặt lại mật khẩu của bạn: ${code}

Mã có hiệu lực một giờ. Nếu bạn không yêu cầu, hãy bỏ qua thư này.

${settings.companyName}`
  sendMail(backend, { to, subject: 'Đặt lại mật khẩu', text }).catch((error: unknown) => console.error('[mail]', error))
}
