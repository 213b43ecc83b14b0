// A list of devices from a workbook into the shown year of the calibration list.
import { ask } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import { devicesIn } from '#chatluong/equipment/core/device-list'
import { deviceNumber } from '#chatluong/equipment/core/devices'
import { calibList, calibration, shownYear } from '#chatluong/equipment/instruments'
import { asStoredNow } from '#chatluong/frame/lists'
import { chooseFiles } from '#utils/offline/attachments'
import { hiddenRows, readSheets } from '#utils/papers/excel'

/** The tests that a device serves, and its parts: no workbook has them, but the last list in which it stands. */
function fromLastList(soHieu: string) {
  // The rows of all loaded years are searched, and the latest one before the shown year wins: with
  // lists of 2023 and 2025, the list of 2026 takes from 2025. The shown year and later ones do not
  // count.
  const [last] = calibration.rows
    .filter((one) => +one.year < shownYear() && deviceNumber(one.soHieu) === deviceNumber(soHieu))
    .sort((a, b) => +b.year - +a.year)
  // Without an earlier row this gives an empty object. Missing fields are left out, not set to
  // undefined, so that spreading the result overwrites nothing.
  const { chiTieuSD, subItems } = last ?? {}
  return { ...(chiTieuSD && { chiTieuSD }), ...(subItems && { subItems }) }
}

/** Devices whose number the list has already stay as they are. */
export async function importDeviceList() {
  const [file] = await chooseFiles('.xlsx,.xls,.csv')
  if (!file) return
  try {
    const sheets = (await readSheets(file, { merged: true })).map((one) => ({ ...one, ...devicesIn(one.rows) }))
    // Only the first sheet in which devices were found is imported. The question names the others
    // with their counts.
    const [sheet, ...others] = sheets.filter(({ devices }) => devices.length)
    const { devices: found = [], notes: unread = [] } = sheet ?? {}
    const notes = [...hiddenRows(sheet ?? {}), ...unread]
    async function missing() {
      await asStoredNow(calibration)
      const known = new Set(calibList.map(({ soHieu }) => deviceNumber(soHieu)))
      // Set.add answers the set, which is truthy, so the filter remembers a number while it keeps
      // the row. Numbers A, B, A with B listed already give A once.
      return found.filter(({ soHieu }) => !known.has(deviceNumber(soHieu)) && known.add(deviceNumber(soHieu)))
    }
    const news = await missing()
    if (!news.length)
      return showToast(
        found.length
          ? 'Danh mục đã có mọi thiết bị trong tệp'
          : ['Không tìm thấy thiết bị nào trong tệp', ...sheets.flatMap((one) => one.notes).slice(0, 1)].join('. '),
        'warning',
      )
    const skipped = found.length - news.length
    const text = [
      `Nhập ${news.length} thiết bị vào danh mục năm ${shownYear()}?`,
      skipped && `${skipped} thiết bị đã có trong danh mục, giữ nguyên.`,
      ...others.map(
        ({ name, devices }) => `Sheet "${name}" còn ${devices.length} thiết bị: tách ra tệp riêng để nhập.`,
      ),
      notes.slice(0, 8).join('\n'),
      notes.length > 8 && `… và ${notes.length - 8} chỗ nữa`,
    ]
      .filter(Boolean)
      .join('\n\n')
    if (!(await ask({ title: file.name, text, yes: 'Nhập' }))) return
    const by = me.record?.email ?? ''
    // A colleague may have imported the same workbook while the question stood there.
    const added = await missing()
    if (!added.length) return showToast('Danh mục đã có mọi thiết bị trong tệp', 'info')
    // Entries that stand later win: tests and parts from the last list go over the row of the
    // workbook, and year and stt go over both. Numbering goes on from the length after the second
    // look.
    await calibration.add(
      added.map((one, at) => ({
        ...one,
        ...fromLastList(one.soHieu),
        year: shownYear(),
        stt: calibList.length + at + 1,
        createdBy: by,
        updatedBy: by,
      })),
    )
    showToast(`Đã nhập ${added.length} thiết bị!`, 'success')
  } catch (error) {
    showToast(`Không đọc được tệp: ${reasonOf(error)}`, 'error')
  }
}
