// How findings of the package checks are read.

/** The fault in short, and what explains it or says where it is mended: "Chưa có người ký — chọn ở thẻ …". */
export function tachTomTat(noi: string): [tomTat: string, giaiThich: string] {
  const at = noi.indexOf(' — ')
  return at < 0 ? [noi, ''] : [noi.slice(0, at), noi.slice(at + 3)]
}
