// Sample records for a register that is still empty: those whose numbers it lacks are added.
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { withProgress } from '#components/page/progress'
import { showToast } from '#components/toast'
import { inBatches } from '#utils/documents/batches'
import { collection, db, doc, serverTimestamp } from '#utils/db'
import { readWhole } from '#utils/lists/whole-collection'

/** Answers whether some were added. */
export async function addSamples(name: string, read: () => Promise<readonly { number?: string }[]>) {
  // Without the right to write, nothing is read and no veil appears.
  if (!me.writes) return false
  const all = collection(db, name)
  try {
    const [fresh, known] = await withProgress('Đang thêm dữ liệu mẫu...', async () => {
      const samples = await read()
      // Asks for the number field alone, since nothing else of the stored records is compared.
      const stored = await readWhole(all, [], { select: { fields: [{ fieldPath: 'number' }] } })
      const numbers = new Set(stored.map(({ data }) => (data as { number?: string }).number))
      // Numbers are compared exactly as written, so another spelling of a stored number counts as
      // missing.
      const missing = samples.filter(({ number }) => !numbers.has(number))
      // `doc(all)` without a path makes a new id for each sample. The spread comes first, so the
      // four fields after it win over fields of the same name in the sample.
      await inBatches(db, missing, (batch, sample) =>
        batch.set(doc(all), {
          ...sample,
          createdAt: serverTimestamp(),
          updatedAt: serverTimestamp(),
          createdBy: me.id,
        }),
      )
      // With 10 samples of which 4 have a stored number, this answers [6, 4].
      return [missing.length, samples.length - missing.length]
    })
    if (fresh) showToast(`Đã thêm ${fresh} văn bản mới (bỏ qua ${known} trùng)`, 'success')
    else showToast('Tất cả văn bản đã tồn tại trong CSDL', 'info')
    // False also where each sample was known already: nothing changed, though nothing failed.
    return !!fresh
  } catch (error) {
    console.error(error)
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
    return false
  }
}
