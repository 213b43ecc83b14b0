// The rights by their page-wide names: asked for the signed-in person and the minutes in the form.
import * as rights from './core/rights'
import { _uid, current, form, mayEdit, mayEditField } from './minutes'

export const bbLaToTruong = () => rights.bbLaToTruong(form.data, _uid())
export const bbLaThanhVien = () => rights.bbLaThanhVien(form.data, _uid())
export const bbLaDSX = () => rights.bbLaDSX(form.data, _uid())
export const bbTrangThai = () => rights.bbTrangThai(form.data)
export const bbDaCoChuKy = () => rights.bbDaCoChuKy(form.data)
export const bbChuKyDu = () => rights.bbChuKyDu(form.data)
export const bbDanhSachKy = () => rights.bbDanhSachKy(current())
export const bbCoQuyen = mayEdit
export const bbCoQuyenO = mayEditField
