// Files that go with a question: photos made small, documents, long pasted text. They wait in `st.tepCho`.
import { nothing } from 'lit-html'

/** The control beside the input box that attaches files. */
export const attachButton = (): unknown => nothing
/** The waiting files, under the input box. */
export const fileRow = (): unknown => nothing
/** Of the input box: long text and pictures become files. */
export function pasted(_event: ClipboardEvent) {}
