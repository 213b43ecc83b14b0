// Evidence files: stored by their content, so that nobody can put another file in one's place unseen.
import { CARBON_FILES, type EvidenceFile } from '#records/carbon'
import type { CarbonStore } from '#nortanegreen/store/store'
import { chooseFiles, uploadFile } from '#utils/offline/attachments'
import { sha256 } from '#utils/papers/digest'
import { fileAt, getBytes, getMetadata } from '#utils/server/files'
import { callFunction } from '#utils/server/functions'
import { saveFile } from '#utils/papers/save-file'
import { isLocked, LOCKED } from '#nortanegreen/rights'
import type { AttachedFile, CarbonApi, FilePreview } from './contract'

const MB = 1024 * 1024
/**
 * 52,428,800 bytes. A file of exactly this size is still accepted, because `them` refuses only
 * larger ones.
 */
const MAX_BYTES = 50 * MB
/** A larger file is no preview any more. */
const LARGEST_SHOWN = 20 * MB

const isMissing = (error: unknown) => (error as { code?: string }).code === 'storage/object-not-found'
/** A failed question is no "no". */
const exists = (path: string) =>
  getMetadata(fileAt(path)).then(
    () => true,
    (error: unknown) => {
      if (isMissing(error)) return false
      throw error
    },
  )

/** What a browser shows, by the file's name: pages and pictures may come without a type. */
function kindOf(name: string, type = ''): FilePreview['kieu'] | '' {
  // Either the type or the ending is enough, and the first match wins: `scan.pdf` with type
  // `text/plain` counts as PDF. An SVG picture matches none of the three and gives ''.
  if (type === 'application/pdf' || /\.pdf$/i.test(name)) return 'pdf'
  if (/^image\/(png|jpeg|gif|webp|bmp)$/.test(type) || /\.(png|jpe?g|gif|webp|bmp)$/i.test(name)) return 'anh'
  return type.startsWith('text/') || /\.(txt|csv|md|json|xml|log)$/i.test(name) ? 'van_ban' : ''
}
const pictures: Record<string, string> = { jpg: 'jpeg' }
function typeOf(kind: string, name: string) {
  // The type is made from the ending, in lower case: `Photo.JPG` gives `image/jpeg` through the
  // table above, `plan.png` gives `image/png`.
  const ending = name.split('.').at(-1)!.toLowerCase()
  return kind === 'pdf' ? 'application/pdf' : `image/${pictures[ending] ?? ending}`
}

const dataUrl = (content: Blob) =>
  new Promise<string>((done, failed) => {
    const reader = new FileReader()
    reader.addEventListener('load', () => done(String(reader.result)))
    reader.addEventListener('error', () => failed(reader.error ?? new Error('Không đọc được tệp')))
    reader.readAsDataURL(content)
  })

/**
 * Shares the store and the edit check with the rest of the api, so rights and the open period are
 * judged in one place.
 */
export function attachments(store: CarbonStore, mustEdit: (period?: number) => void): CarbonApi['dinhKem'] {
  const all = async (period: number) => (await store.duLieu(period)).tep_dinh_kem as EvidenceFile[]
  const one = (id: number) => {
    const file = store.lay('tep_dinh_kem', id) as unknown as EvidenceFile | undefined
    if (!file) throw new Error('Không tìm thấy tệp đính kèm')
    return file
  }
  const content = async ({ duong_dan, ten_goc }: Pick<EvidenceFile, 'duong_dan' | 'ten_goc'>) => {
    try {
      // This Blob carries no type; `xemTruoc` has to add one before a browser can show it.
      return new Blob([await getBytes(fileAt(duong_dan))])
    } catch (error) {
      // Only a missing file gets words of its own, with the first error as its cause. Other
      // failures, such as a lost connection, pass unchanged.
      throw isMissing(error) ? new Error(`Tệp ${ten_goc} không còn trong kho`, { cause: error }) : error
    }
  }

  return {
    async danhSach(period, evidence) {
      const files = (await all(period)).filter((file) => String(file.bang_chung_id) === String(evidence))
      // Asks the storage about all files at once. If one question fails, the whole list fails,
      // rather than showing a file as gone.
      return Promise.all(
        files.map(async (file): Promise<AttachedFile> => ({ ...file, con_tep: await exists(file.duong_dan) })),
      )
    },

    async dem(period) {
      const counts: Awaited<ReturnType<CarbonApi['dinhKem']['dem']>> = {}
      for (const { bang_chung_id, kich_thuoc } of await all(period)) {
        // The entry is made with the first file: two files of 300 and 200 bytes give `so_tep` 2
        // and `tong_kich_thuoc` 500.
        const count = (counts[bang_chung_id] ??= { so_tep: 0, tong_kich_thuoc: 0 })
        count.so_tep++
        count.tong_kich_thuoc += kich_thuoc
      }
      return counts
    },

    async kiemTra(period) {
      const files = await all(period)
      if (!files.length) return { tong: 0, mat_tep: [], sai_bam: [] }
      type Found = Record<'mat_tep' | 'sai_bam', number[]>
      const found = await callFunction<Found>('cfpKiemTraTep', { du_an_id: period })
      // The server answers with ids only; they are turned back into the records that were read
      // before the call.
      const named = (ids: number[]) => files.filter(({ id }) => ids.includes(id))
      return { tong: files.length, mat_tep: named(found.mat_tep), sai_bam: named(found.sai_bam) }
    },

    async them(period, evidence, given) {
      mustEdit(period)
      const files = given ?? (await chooseFiles('', { multiple: true }))
      if (isLocked(store.layDuAn())) throw new Error(LOCKED) // perhaps while the person looked for the file
      // Sizes are checked before the first upload, so one file that is too large refuses the whole
      // selection and nothing is stored.
      const large = files.find(({ size }) => size > MAX_BYTES)
      if (large) throw new Error(`Tệp ${large.name} quá ${MAX_BYTES / MB} MB`)
      const added: EvidenceFile[] = []
      // Read after the choice of files, so that it includes what was attached while the dialog was
      // open.
      const own = (await all(period)).filter((one) => String(one.bang_chung_id) === String(evidence))
      for (const file of files) {
        const ma_bam = await sha256(file)
        // Chosen once more, it is listed already.
        if ([...own, ...added].some((one) => one.ma_bam === ma_bam && one.ten_goc === file.name)) continue
        // The path comes from the content, so the same file under two names or two evidence
        // records is stored once per period, with a record for each.
        const duong_dan = `${CARBON_FILES}/${period}/${ma_bam}`
        // The upload comes before the record, so no record is written for a file that failed to
        // arrive. A copy that is there already is read back and digested, because its path alone
        // does not prove its content.
        if (!(await exists(duong_dan))) await uploadFile(duong_dan, file)
        else if ((await sha256(await content({ duong_dan, ten_goc: file.name }))) !== ma_bam)
          throw new Error(
            `Bản của ${file.name} trong kho đã bị thay đổi. Gỡ bản đó khỏi mọi mã bằng chứng rồi đính kèm lại.`,
          )
        const record = {
          bang_chung_id: evidence,
          ten_goc: file.name,
          kich_thuoc: file.size,
          kieu: file.type || null,
          ma_bam,
          duong_dan,
          nguoi_dinh_kem: store.nguoi(),
          mo_ta: null,
        }
        added.push({ id: await store.them('tep_dinh_kem', record), ...record })
      }
      return added
    },

    async mo(id) {
      const file = one(id)
      saveFile(file.ten_goc, await content(file))
    },

    /** The server deletes the file with its last record. */
    async go(id) {
      // Called without a period, this checks only the right to edit.
      mustEdit()
      await store.xoa('tep_dinh_kem', id)
    },

    async xemTruoc(id) {
      const file = one(id)
      const { ten_goc, ma_bam, kich_thuoc } = file
      const kind = kindOf(ten_goc, file.kieu ?? '')
      const blob = await content(file)
      // The digest is computed even for a file that cannot be shown, so `nguyen_ven` is always
      // answered. `kieu` must be one of three values, hence 'van_ban' for an unknown kind;
      // `xem_duoc` false is what counts then.
      const shown = { ten_goc, nguyen_ven: (await sha256(blob)) === ma_bam, kieu: kind || ('van_ban' as const) }
      const ly_do = !kind
        ? 'Loại tệp này không xem được trong ứng dụng.'
        : kich_thuoc > LARGEST_SHOWN
          ? 'Tệp quá lớn để xem trong ứng dụng.'
          : ''
      if (ly_do) return { ...shown, xem_duoc: false, ly_do, noi_dung: '' }
      // Text is handed over as it is. PDF and pictures are wrapped again with their type, which
      // then stands in the data URL.
      const noi_dung =
        kind === 'van_ban' ? await blob.text() : await dataUrl(new Blob([blob], { type: typeOf(kind, ten_goc) }))
      return { ...shown, xem_duoc: true, ly_do, noi_dung }
    },
  }
}
