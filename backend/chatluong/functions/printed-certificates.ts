// Without a hosted model: certificates that came as text are read by the names in front of their values, "Số: HC-12". A
// value that ends with "?" is one that the reader is not sure of. Real scans are pictures, and are refused as unread.
import { scriptAnswers } from '#backend/outside/ai'
import { onFileThread } from '#backend/threads/index'
import type { ReadCertificate } from '#chatluong/equipment/core/scanned-certificates'
import { unaccented, pairIn } from '#utils/text'

export const certificateReader = 'giayhieuchuan'

const names: [keyof ReadCertificate, RegExp][] = [
  ['certNo', /^so( giay.*| chung nhan)?$/],
  ['deviceName', /^(ten )?(thiet bi|phuong tien do)$/],
  ['brand', /^hang( san xuat)?$/],
  ['model', /^(model|kieu)$/],
  ['serial', /^(s\/n|so (se-?ri|may|san xuat))$/],
  ['idCode', /^ma (so|quan ly|nhan dang|thiet bi)$/],
  ['range', /^pham vi do$/],
  ['calibRange', /^pham vi (hieu chuan|kiem dinh)$/],
  ['d', /^do chia$/],
  ['sealNo', /^(so )?tem$/],
  ['certOrg', /^(noi|don vi|co quan) (hieu chuan|kiem dinh)$/],
  ['calibratedAt', /^ngay (hieu chuan|kiem dinh)$/],
  ['calibDueAt', /^(han|hieu luc).*$/],
  ['uncertainty', /^(u|do khong dam bao do)$/],
]
const verdicts: Record<string, ReadCertificate['calibResult']> = { dat: 'dat', 'khong dat': 'khongdat' }

/** One page, or nothing where no certificate stands on it. */
export function printedCertificate(text: string): ReadCertificate | undefined {
  const read: Record<string, unknown> = {}
  const uncertainFields: string[] = []
  const results: ReadCertificate['results'] = []
  for (const line of text.split(/\n| {3,}/)) {
    const [name, value] = pairIn(line, /[:=]/)
    const label = unaccented(name)
    const field = names.find(([, form]) => form.test(label))?.[0]
    if (field) {
      read[field] = value.replace(/\?$/, '').trimEnd()
      if (value.endsWith('?')) uncertainFields.push(field)
    } else if (label === 'ket luan') read.calibResult = verdicts[unaccented(value)] ?? 'khongketluan'
    else if (label === 'diem do') {
      const [standard, indicated, error] = value.split('|').map((one) => one.trim())
      results.push({ standard, indicated, error })
    }
  }
  return read.certNo || read.deviceName ? { ...read, results, uncertainFields } : undefined
}

export const readCertificates = onFileThread(import.meta.url, 'readCertificates', async (base64: string) => {
  const { pageTexts } = await import('#utils/papers/pdf-reading')
  const pages = await pageTexts(Buffer.from(base64, 'base64'))
  const certs = pages.flatMap((text, at) => {
    const read = printedCertificate(text)
    return read ? [{ ...read, pageStart: at + 1, pageEnd: at + 1 }] : []
  })
  return certs.length || pages.some((text) => text.trim()) ? JSON.stringify({ certs }) : undefined
})

scriptAnswers(certificateReader, ({ files = [] }) => readCertificates(files[0]?.base64 ?? ''))
