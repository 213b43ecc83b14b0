// The writers of workbooks and PDF files are large: they come with the first export.
import { showToast } from '#components/toast'
import { publish } from '#utils/modules'

const libraries = {
  excel: { label: 'bộ xuất Excel', load: () => import('exceljs') },
  pdf: { label: 'bộ xuất PDF', load: () => Promise.all([import('jspdf'), import('jspdf-autotable')]) },
}
const there = new Set<string>()

/** Ends when the export can begin; a failure is told here and ends the export. */
export async function loadLibrary(name: keyof typeof libraries) {
  const library = Object.hasOwn(libraries, name) ? libraries[name] : undefined
  if (!library || there.has(name)) return
  showToast(`Đang tải ${library.label}…`, 'info')
  try {
    await library.load()
    there.add(name)
  } catch (error) {
    showToast(`Không tải được ${library.label} — kiểm tra mạng rồi bấm lại.`, 'error')
    throw error
  }
}

publish({ _capTv: loadLibrary })
