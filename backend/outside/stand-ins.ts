// Services outside that are not set up have stand-ins on this machine. What these invent belongs to the sample company: in
// a company of its own it would be taken for real.
import { FunctionError } from '#backend/functions/registry'
import type { Backend } from '#backend/services'

/** How this company began. Pages cannot read it. */
export const BEGINNING = 'backendJobs/sample accounts'
export interface Beginning {
  endedAt: Date
  /** It has no sample records. */
  own?: boolean
}

/** Its words are for the person who asked; timed work that meets it has nothing to do. */
export class NotConnected extends FunctionError {
  constructor(service: string) {
    super('UNAVAILABLE', `${service} chưa được nối với máy chủ này.`)
  }
}

let own = false
export const isSample = () => !own

/** Say it when the documents are open, and again after the first start has filled them. */
export function knowCompany({ documents }: Pick<Backend, 'documents'>) {
  own = !!documents.get<Beginning>(BEGINNING)?.own
}

/** Stands before whatever a stand-in invents. */
export function onlyInSample(service: string) {
  if (own) throw new NotConnected(service)
}
