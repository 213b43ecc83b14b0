// What is entered without a network waits in a store that the pages of one browser share. Where another tab keeps it for
// itself, people must know that this one loses what it cannot send.
import { offerReload, whenLogged } from '#components/page/reload-banner'
import { publish } from '#utils/modules'

const WARNING =
  '⚠️ Tab này KHÔNG lưu tạm được khi mất mạng — app Chất lượng hoặc EUDR đang mở ở tab khác. Đóng tab đó rồi bấm Tải lại.'

const _sxBaoMatLuuOffline = () => offerReload('sxNoOfflineBanner', WARNING)

whenLogged(/Falling back to memory cache.*exclusive access/s, _sxBaoMatLuuOffline)

publish({ _sxBaoMatLuuOffline })
