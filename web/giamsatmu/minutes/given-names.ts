// The rights by their page-wide names: asked for the signed-in person and the minutes in the form.
import { me } from '#utils/me'
import * as rights from './core/rights'
import { currentMinutes, form, mayEdit, mayEditField } from './minutes'

export const bbLaToTruong = () => rights.bbLaToTruong(form.data, me.id)
export const bbLaThanhVien = () => rights.bbLaThanhVien(form.data, me.id)
export const bbLaDSX = () => rights.bbLaDSX(form.data, me.id)
export const bbTrangThai = () => rights.bbTrangThai(form.data)
export const bbDaCoChuKy = () => rights.bbDaCoChuKy(form.data)
export const bbChuKyDu = () => rights.bbChuKyDu(form.data)
export const bbDanhSachKy = () => rights.bbDanhSachKy(currentMinutes())
export const bbCoQuyen = mayEdit
export const bbCoQuyenO = mayEditField
