// The document that is being signed: its pages, the places chosen for the signature, and how far the signing is.
import type { PDFDocumentProxy } from 'pdfjs-dist'
import type { Signer } from '#iso/documents/core/signatures'
import type { SignedFile } from '#iso/documents/steps'
import type { IsoDocument } from '#records/iso-documents'
import { redraw } from '#components/screens'
import { modules, publish } from '#utils/modules'
import type { SignBox } from './core/sign-box'

export interface SignContext {
  /** As the server had it when the dialog opened: what is signed. */
  doc: IsoDocument
  role: Signer
  pdf: Blob
  pdfDoc: PDFDocumentProxy
  totalPages: number
  currentPage: number
  /** Pixels on the screen for each point of the page. */
  renderScale: number
  pageWidths: Record<number, number>
  pageHeights: Record<number, number>
  signatures: SignBox[]
  dragging: { sigId: string; startClientX: number; startClientY: number; origX: number; origY: number } | null
  resizing: {
    sigId: string
    startClientX: number
    startClientY: number
    origWidth: number
    origHeight: number
    keepRatio: boolean
  } | null
  signedResult: SignedFile | null
  /** Who comes next, and what is said about it. */
  to: string
  comment: string
  /** What the main button does now. */
  button: { does: 'sign' | 'submit' | 'close'; label: string; busy?: boolean }
  line: string
  /** Ends the wait for the signer when the dialog closes. */
  left: AbortController
}

publish({ signCtx: null })
declare module '#utils/modules' {
  interface Modules {
    signCtx: SignContext | null
  }
}

/** Boxes move only until the file goes to the service. */
export const isPlacing = (context: SignContext | null | undefined): context is SignContext =>
  !!context && !context.signedResult && !context.button.busy && context.button.does === 'sign'

export function tell(context: SignContext, line: string, button: SignContext['button'] = context.button) {
  Object.assign(context, { line, button })
  if (modules.signCtx === context) redraw()
}
