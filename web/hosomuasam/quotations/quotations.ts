// Quotations of the open package: their files, and the dialog that reads them, loaded when it is first opened.
import { parts } from '#hosomuasam/editor/parts'
import { on } from '#hosomuasam/events'
import './files'

const docBaoGia = async (column?: string, files?: File[]) => (await import('./read-dialog')).moDocBaoGia(column, files)

parts.moDocBaoGia = docBaoGia
on('click', '#btnDocBaoGia', () => docBaoGia())
on('click', '[data-them-bg]', ({ dataset }) => docBaoGia(dataset.themBg))
