// A list of devices from a workbook into the shown year of the calibration list.
import { ask, reasonOf } from '#components/dialog'
import { showToast } from '#components/toast'
import { _docBanDoCot, calcKetLuan, fixSymbolFont } from '#src/chatluong/core/device-list'
import { calibList, calibration, shownYear } from '#src/chatluong/instruments'
import { chooseFiles } from '#utils/attachments'
import { dayOf } from '#utils/dates'
import { readSheets } from '#utils/excel'
import { modules } from '#utils/modules'

/**
 * Copied as trimmed text; a field without a column in the workbook becomes an empty string.
 */
const texts = ['tenThietBi', 'soHieu', 'namSD', 'nuocSanXuat', 'phamViDo', 'shc', 'kdbdd', 'yeuCauSuDung']
const flags = ['kiemSoatKD', 'kiemSoatHC', 'kiemSoatKT', 'kiemSoatBT']

/** The rows below the heads that name a device; a mark in a control column is any text but a dash. */
export function devicesIn(rows: readonly (readonly unknown[])[]) {
  // `colMap` gives the place of each field in a row, so a missing column is `undefined` there,
  // while column 0 is a valid one.
  const { headerIdx, colMap } = _docBanDoCot(rows)
  return rows.slice(headerIdx + 1).flatMap((row) => {
    const cell = (field: string) => (colMap[field] === undefined ? '' : row[colMap[field]])
    const text = (field: string) => fixSymbolFont(String(cell(field) ?? '')).trim()
    // Name and number are both required, which also drops blank lines.
    if (!text('tenThietBi') || !text('soHieu')) return []
    const fields = Object.fromEntries(texts.map((field) => [field, text(field)])) as Record<string, string>
    // The whole cell must be PH or KPH: "kph" gives KPH, "PH 2" gives nothing. It counts only
    // where `calcKetLuan` returns no verdict.
    const stated = /^(PH|KPH)$/i.exec(text('ketLuan'))?.[0].toUpperCase() ?? ''
    return [
      {
        ...fields,
        ketLuan: calcKetLuan(fields.kdbdd!, fields.yeuCauSuDung!) || stated,
        ...Object.fromEntries(flags.map((field) => [field, !['', '-', '0'].includes(text(field))])),
        ngayCapNhat: dayOf(cell('ngayCapNhat') as string | number),
      },
    ]
  })
}

/** Devices whose number the list has already stay as they are. */
export async function importDeviceList() {
  const [file] = await chooseFiles('.xlsx,.xls,.csv')
  if (!file) return
  try {
    const sheets = (await readSheets(file)).map(({ rows }) => devicesIn(rows))
    // The first sheet with a device in it is taken; later sheets are left out.
    const found = sheets.find(({ length }) => length) ?? []
    const known = new Set(calibList.map(({ soHieu }) => soHieu))
    // `known` grows along the way, so a number that stands twice in the file is taken once. With B
    // in the list already, A, A, B gives one new device and two skipped.
    const news = found.filter((one) => {
      const number = (one as { soHieu?: string }).soHieu
      if (known.has(number)) return false
      known.add(number)
      return true
    })
    if (!news.length)
      return showToast(
        found.length ? 'Danh mục đã có mọi thiết bị trong tệp' : 'Không tìm thấy thiết bị nào trong tệp',
        'warning',
      )
    const skipped = found.length - news.length
    const text = `Nhập ${news.length} thiết bị vào danh mục năm ${shownYear()}?${skipped ? `\n\n${skipped} thiết bị đã có trong danh mục, giữ nguyên.` : ''}`
    if (!(await ask({ title: file.name, text, yes: 'Nhập' }))) return
    const by = modules.currentUser?.email ?? ''
    // Numbering goes on from the length of the list: after 12 devices the first new one gets 13.
    // All are handed over in one call.
    await calibration.add(
      news.map((one, at) => ({
        ...one,
        year: shownYear(),
        stt: calibList.length + at + 1,
        createdBy: by,
        updatedBy: by,
      })),
    )
    showToast(`Đã nhập ${news.length} thiết bị!`)
  } catch (error) {
    showToast(`Không đọc được tệp: ${reasonOf(error)}`, 'error')
  }
}
