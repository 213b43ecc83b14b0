// E-mail: through the company's mail server, or into the outbox.
import type { Backend } from '#backend/services'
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
