// Stores a corrected version: its edits and choices first, then the full texts and the uploaded file.
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { apDungSua } from '#kiemsoatvanban/corrections/core/apply'
import { vanBanSauSua } from '#kiemsoatvanban/corrections/core/segments'
import { type Correction, corrections } from '#kiemsoatvanban/corrections/state'
import { page } from '#kiemsoatvanban/page'
import {
  DOCUMENT_REVISIONS,
  type DocumentRevision,
  REVISION_CONTENT,
  REVISION_FILES,
  type RevisionTexts,
} from '#records/document-revisions'
import { collection, db, doc, serverTimestamp, updateDoc, writeBatch } from '#utils/db'
import { ref, storage, uploadBytes } from '#utils/server/files'

/** Longer ones lie in the file store: a document holds one MiB. */
const MOST_TEXT = 450_000
/**
 * An uploaded file of this size or more is not kept, but the revision is stored all the same.
 */
const MOST_BYTES = 20 * 1024 * 1024
/**
 * Serves as the list of accepted endings as well as their content types: a file with another
 * ending is not uploaded.
 */
const MIME_GOC: Record<string, string> = {
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  doc: 'application/msword',
  pdf: 'application/pdf',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  png: 'image/png',
}

/** `auto`: after an export; then only success and failure are told. */
export async function luuBanSuaTuChinh(auto = false) {
  const { _tuChinh: state } = corrections
  if (!state?.edits || !me.writes) return
  // The choices as text serve as a fingerprint of what was saved. It is taken before anything is
  // awaited, so a choice changed during the upload differs from it and can be saved afterwards.
  const choices = JSON.stringify(state.chon)
  if (choices === state.daLuu) {
    if (!auto) showToast('Bản chỉnh sửa này đã lưu trong Lịch sử', 'info')
    return
  }
  // A second call while one is running ends here without a message. The flag is set further down
  // before the first await, so two quick clicks can't store the version twice.
  if (!me.id || state.dangLuu) return
  const { doan, daAp, loi } = apDungSua(state.vanBan, state.edits, state.chon)
  if (!daAp.length) {
    if (!auto) showToast('Chưa có chỗ sửa nào áp được — không có gì để lưu', 'warning')
    return
  }
  state.dangLuu = true
  redraw()
  try {
    const revisedText = vanBanSauSua(doan)
    // Only a completed save reaches the next line and records the fingerprint. After a failure the
    // same choices can therefore be tried again, which makes a new revision.
    state.revId = await store(state, { originalText: state.vanBan, revisedText }, daAp, loi.length)
    state.daLuu = choices
    showToast(auto ? 'Đã tự lưu bản chỉnh sửa vào tab Lịch sử' : 'Đã lưu toàn văn sau sửa vào tab Lịch sử', 'success')
  } catch (error) {
    console.error('[ban-sua]', error)
    showToast(`Chưa lưu được vào Lịch sử: ${reasonOf(error)}`, 'error')
  } finally {
    // Runs after success and failure alike; otherwise one failed save would block all later ones.
    state.dangLuu = false
    redraw()
  }
}

/**
 * Writes in a fixed order: the record with luuXong false, then the files, and last their paths
 * with luuXong true. If a step fails the record remains, and the history shows it as incomplete.
 * Gives back the id of the new document.
 */
async function store(state: Correction, texts: RevisionTexts, daAp: number[], soLoi: number) {
  const { analysis, tepGoc, laDocx, diem, notDone, chon } = state
  const edits = state.edits!
  const fileName = tepGoc?.name || 'unknown'
  // Takes what follows the last dot, in small letters: "Report.DOCX" gives "docx". A name without
  // a dot gives the whole name, which matches no accepted ending.
  const fileType = fileName.split('.').pop()!.toLowerCase()
  const revision: Omit<DocumentRevision, 'createdAt'> = {
    fileName,
    fileType,
    kieuGoc: laDocx ? 'docx' : 'chu',
    createdBy: me.id,
    createdByName: me.name,
    analysisScore: analysis.overallScore ?? null,
    caseId: analysis === page.currentAnalysis ? page.currentCaseId : null,
    soDiem: diem.length,
    edits,
    chon,
    notDone,
    diemRef: Object.fromEntries(
      [...edits.flatMap(({ items }) => items), ...notDone.map(({ item }) => item)].flatMap((number) => {
        // Findings are numbered from 1, the array from 0, so number 3 reads index 2. A number
        // without a finding is left out, and repeated numbers end up under one key.
        const found = analysis.items[number - 1]
        const { status = '', regulation = '', article = '' } = found ?? {}
        return found ? [[number, { status, regulation, article }]] : []
      }),
    ),
    daAp,
    soChoSua: daAp.length,
    soLoi,
    doDaiGoc: texts.originalText.length,
    doDaiSauSua: texts.revisedText.length,
    trichSauSua: texts.revisedText.slice(0, 300),
    originalPath: '',
    textPath: '',
    luuXong: false,
  }
  // The id is made on the client before anything is written; the document for the texts and the
  // folder of the files both need it.
  const made = doc(collection(db, DOCUMENT_REVISIONS))
  // Both texts count together, in characters: 200,000 and 200,000 stay in the database, while
  // 225,000 and 225,000 reach the limit exactly and go to the file store.
  const isShort = texts.originalText.length + texts.revisedText.length < MOST_TEXT
  const batch = writeBatch(db).set(made, { ...revision, createdAt: serverTimestamp() })
  // In one go: it can be read also where the page is closed before the file has arrived.
  if (isShort) batch.set(doc(made, REVISION_CONTENT, 'toan_van'), texts)
  await batch.commit()

  const paths = { textPath: '', originalPath: '' }
  const folder = `${REVISION_FILES}/${made.id}`
  if (!isShort) {
    paths.textPath = `${folder}/toan-van.json`
    const contentType = 'application/json'
    await uploadBytes(ref(storage, paths.textPath), new Blob([JSON.stringify(texts)]), { contentType })
  }
  // Looks at own keys only, so an ending such as "constructor" doesn't pass through what every
  // object inherits.
  if (tepGoc && tepGoc.size < MOST_BYTES && Object.hasOwn(MIME_GOC, fileType)) {
    paths.originalPath = `${folder}/goc.${fileType}`
    await uploadBytes(ref(storage, paths.originalPath), tepGoc, { contentType: MIME_GOC[fileType]! })
  }
  // Must stay last: it makes the paths known and takes away the warning in the history, which is
  // right only once both uploads are through.
  await updateDoc(made, { ...paths, luuXong: true })
  return made.id
}
