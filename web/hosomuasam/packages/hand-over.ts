// An administrator gives a package to somebody else, who goes on with it: its maker has left, or does other work.
import { html } from 'lit-html'
import { openDialog } from '#components/dialog'
import { personPicker } from '#components/fields/person-picker'
import { toast } from '#hosomuasam/messages'
import { henLuu, luuGoi, S } from '#hosomuasam/page'
import { taiNhanSu } from '#hosomuasam/people/personnel'
import { reasonOf } from '#utils/reason'

export async function giaoGoi() {
  const pack = S.goi
  if (!pack) return
  let people: typeof S.nhanSu
  try {
    people = await taiNhanSu()
  } catch (error) {
    return toast(`Chưa tải được danh sách nhân sự: ${reasonOf(error)}`, 'loi')
  }
  const { tao_boi, tao_boi_ten } = pack
  let chosen = ''
  openDialog({
    title: 'Giao gói cho người khác',
    body: () =>
      html`<p>Gói “${pack.ten_goi}” đang của ${tao_boi_ten || 'người khác'}. Người nhận thấy gói và làm tiếp.</p>
        ${personPicker({
          id: 'nguoiNhanGoi',
          label: 'Người nhận',
          people: people.map(({ id, ten, cds }) => ({ uid: id, ten, chucVu: cds[0]?.cv, phong: cds[0]?.phong })),
          chosen,
          choose: (uid) => (chosen = uid),
        })}`,
    save: {
      label: 'Giao gói',
      disabled: () => !chosen,
      async run() {
        const { ten } = people.find(({ id }) => id === chosen)!
        Object.assign(pack, { tao_boi: chosen, tao_boi_ten: ten })
        henLuu()
        if (await luuGoi()) return toast(`Đã giao gói cho ${ten}`)
        Object.assign(pack, { tao_boi, tao_boi_ten })
        return false
      },
    },
  })
}
