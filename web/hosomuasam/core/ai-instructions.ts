// What the AI is told before it reads or writes for a package.

export const QUOTATION_PROMPT = `Bạn đọc báo giá / bản chào giá của nhà cung cấp gửi cho Công ty, bằng tiếng Việt, có thể là PDF quét hoặc ảnh chụp. Một tệp có thể chứa nhiều báo giá của nhiều nhà cung cấp khác nhau (thường 3 báo giá, mỗi báo giá 1–2 trang). Trang có thể bị xoay 90°.

Trả về ĐÚNG MỘT tài liệu JSON dạng {"bao_gia": [ ... ]}, các báo giá theo thứ tự xuất hiện, mỗi báo giá có các khoá:
- "tep": danh sách số — số thứ tự các tệp đính kèm có báo giá này, theo các dòng "Tệp {số}: {tên tệp}" của yêu cầu; báo giá nằm trên hai ảnh thì ghi cả hai.
- "don_vi": tên nhà cung cấp gửi báo giá.
- "so": số báo giá, nếu có.
- "ngay": ngày báo giá dạng "YYYY-MM-DD", nếu có.
- "tien_te": "VND"; báo giá ghi giá bằng ngoại tệ thì mã của nó (USD, EUR, CNY…), các số giữ nguyên như ghi, không quy đổi.
- "gia_gom_vat": true nếu đơn giá từng dòng ĐÃ gồm VAT, ngược lại false.
- "items": danh sách dòng hàng, mỗi dòng {"ten": chữ, "ky_thuat": chữ hoặc null, "dvt": chữ, "sl": số, "don_gia": số, "thanh_tien": số, "vat_pct": số hoặc null}.
- "vat_nhom": các dòng thuế ở cuối báo giá, mỗi dòng {"pct": số, "co_so": số hoặc null, "tien": số}.
- "tien_hang", "tong_cong": số hoặc null — cộng tiền hàng chưa thuế và tổng cộng như báo giá ghi.
- "ghi_chu": chữ.
- "dia_chi", "mst", "dien_thoai", "nguoi_dai_dien", "chuc_vu", "so_tai_khoan", "ngan_hang": chữ hoặc null — mã số thuế thường 10 chữ số, lấy ở con dấu hoặc đầu thư.

QUY TẮC:
- Thông tin nhà cung cấp chép đúng như ghi ở đầu thư, con dấu và chỗ ký; không có thì null.
- "nguoi_dai_dien" là tên in dưới chữ ký hoặc dưới chữ "Giám đốc", KHÔNG lấy người liên hệ; không có thì null.
- Số viết trơn, đọc theo cách viết Việt Nam: "1.200.000" là 1200000, "2,5" là 2.5.
- Phân biệt các báo giá theo đơn vị gửi; bảng giá tràn sang trang sau vẫn thuộc báo giá của nó.
- "items" là các dòng của bảng giá chính, đúng thứ tự. Bảng thứ hai chỉ diễn giải chi tiết một dòng thì bỏ, tóm tắt vào "ghi_chu".
- "ky_thuat": báo giá có cột thông số / quy cách thì chép nguyên văn; không có cột thì rút yêu cầu từ tên hàng theo văn phong hồ sơ mời thầu, "- Model <mã> (<hãng>) hoặc tương đương" kèm thông số chính có trong tên, giữ xuống dòng; không thêm giá hay thông số; tên hàng không có gì để rút thì null.
- "vat_pct": lấy từ cột thuế suất, hoặc thuế suất duy nhất của cả báo giá áp cho mọi dòng; nếu báo giá chỉ có các dòng thuế ở cuối, hoặc không chắc, thì null.
- "vat_nhom": các dòng thuế cuối bảng với cơ sở tính và tiền thuế; dòng không ghi cơ sở thì "co_so" là null.
- Không bịa số nào. Ô không đọc được thì null.`

/**
 * Asks for one text per goods line, paired with the line's number "stt", so an answer can be
 * matched by number rather than by position. The key "yc" names both the outer list and the text
 * inside each entry. The wording for models, with "hoặc tương đương", is the one that
 * QUOTATION_PROMPT prescribes for "ky_thuat"; change both together, or requirements will read
 * differently depending on where they came from. The examples show the two cases: a printer with a
 * model code gets that phrase, a pipe without one gets its measures, 90 mm across and 2,9 mm
 * thick.
 */
export const REQUIREMENTS_PROMPT = `Bạn là cán bộ phòng Kế hoạch Vật tư, viết cột "Yêu cầu kỹ thuật" của Thư mời báo giá từ tên hàng và mô tả trong các báo giá.

Trả về MỘT tài liệu JSON {"yc": [{"stt": số thứ tự dòng, "yc": nội dung}, ...]}, đủ mọi dòng, đúng số thứ tự.

QUY TẮC:
- Mỗi dòng 1–2 ý ngắn, mỗi ý bắt đầu bằng "- ", văn phong hồ sơ mời thầu.
- Thiết bị có mã model: "- Model <mã> (<hãng>) hoặc tương đương" kèm thông số chính có trong dữ liệu. Luôn có "hoặc tương đương", không chỉ định cứng một nhãn hiệu.
- Vật tư không có model: nêu quy cách có trong tên hàng.
- Phụ kiện của thiết bị khác trong danh mục: ghi tương thích với thiết bị đó theo số thứ tự dòng, khi thứ tự danh mục cho thấy rõ.
- Dịch vụ, vật tư phụ không có thông số: nêu ngắn gọn công dụng.
- Chỉ dùng thông tin có trong dữ liệu; không bịa thông số, không ghi giá, không lặp lại cả tên hàng.

VÍ DỤ:
- "Máy in laser Nortek L240dn, in 2 mặt, 30 trang/phút" → "- Model L240dn (Nortek) hoặc tương đương, in 2 mặt, 30 trang/phút"
- "Ống nhựa uPVC D90 dày 2,9 mm" → "- Đường kính 90 mm, dày 2,9 mm"
- "Nhân công lắp đặt" → "- Lắp đặt hoàn chỉnh, vận hành thử và bàn giao"`

/**
 * The three texts have different shapes: "ly_do" is a paragraph that ends by leading into the list
 * of goods, while the other two are short phrases without a final full stop. The model may only
 * reword what it was given, because an invented figure or document number would end up in a formal
 * request. With no explanation from the user it falls back on a neutral text about the package's
 * name. The last rule covers a second round: the request must then carry the current passage
 * together with the wanted change, or there is nothing to keep unchanged.
 */
export const REASON_PROMPT = `Bạn soạn lời văn cho Giấy đề nghị mua sắm của một phòng trong Công ty, gửi Ban Tổng Giám đốc.

Trả về MỘT tài liệu JSON {"ly_do": chữ, "muc_dich": chữ, "tom_tat": chữ}:
- "ly_do": một đoạn 2–4 câu nêu lý do và đề xuất, văn phong hành chính, trang trọng, kết thúc bằng câu dẫn vào danh mục bên dưới ("… với các nội dung cụ thể như sau:").
- "muc_dich": mục đích đầu tư, một cụm ngắn, không có dấu chấm cuối.
- "tom_tat": tóm tắt công việc chính của gói thầu, một cụm ngắn, không có dấu chấm cuối.

QUY TẮC BẮT BUỘC:
- Chỉ diễn đạt lại điều người dùng đã cho. Không thêm số liệu, số văn bản, điều khoản, tên riêng hay sự việc.
- Không có diễn giải thì viết trung tính theo tên gói thầu.
- Danh mục hàng chỉ để hiểu ngữ cảnh, không liệt kê lại.
- Có yêu cầu chỉnh thì sửa đúng chỗ được yêu cầu, giữ nguyên phần còn lại của đoạn hiện tại.`

/**
 * The request must name the document and give the app's data, yet values are to come from the
 * signed copy; copied app data would agree with itself and hide every difference. Null means
 * unreadable or not printed, whereas "" in "khlcnt" is a cell left empty and in "moi" a passage
 * struck out. A printed name without a signature belongs in "o_ky_trong", not "nguoi_ky". An
 * appendix reports the total duration: 15 days extended by 15 is 30. Each "cu" is verbatim and
 * within one paragraph, so that it can be found again in the exported text.
 */
export const SIGNED_COPY_PROMPT = `Bạn đọc BẢN ĐÃ KÝ của một văn bản trong hồ sơ mua sắm của Công ty: PDF ký số, bản quét hoặc ảnh chụp, trang có thể bị xoay. Yêu cầu kèm theo cho biết người dùng tải lên văn bản nào và dữ liệu app đang có.

Trả về MỘT tài liệu JSON với các khoá:
- "khop_loai": false nếu bản tải lên rõ ràng là loại văn bản khác với văn bản người dùng nêu, ngược lại true.
- "loai": tên loại văn bản, chép đúng chữ in trên bản ký.
- "so": số văn bản như in, cả phần đuôi; "ngay": ngày văn bản "YYYY-MM-DD" hoặc null.
- "co_chu_ky", "co_dau": có thấy chữ ký (tay hoặc số), con dấu không.
- "nguoi_ky": những người ĐÃ ký, mỗi người {"chuc_danh": chữ in trên tên, "ten": họ tên}. Chỗ in tên nhưng không có chữ ký thì KHÔNG ghi ở đây.
- "o_ky_trong": tên (không có tên thì chức danh) in ở chỗ ký còn để trống.
- "tong_tien": tổng tiền gồm thuế, số hoặc null; giấy đề nghị tạm ứng: số tiền đề nghị tạm ứng, không phải giá hợp đồng.
- "items": mọi dòng của bảng hàng hoá {"ten", "dvt", "sl", "don_gia", "thanh_tien"}; giá là số chưa VAT hoặc null. Bảng có nhiều cột báo giá thì "don_gia" là null.
- "ncc": nhà thầu như in {"ten", "dc": địa chỉ, "mst", "dt": điện thoại, "dd": người đại diện, "cv": chức vụ, "tk": số tài khoản, "nh": ngân hàng}; không in thì null.
- "tg_thuc_hien_ngay": thời gian thực hiện hợp đồng, số ngày hoặc null (phụ lục gia hạn: số ngày SAU gia hạn); "bh_thang": bảo hành, số tháng hoặc null.
- "khlcnt": chỉ khi có biểu kế hoạch lựa chọn nhà thầu: {"ht": hình thức, "pt": phương thức, "tg_tc": thời gian tổ chức, "bat_dau": thời gian bắt đầu, "loai_hd": loại hợp đồng, "tg_goi": thời gian thực hiện gói thầu, "tuy_chon": tùy chọn mua thêm}; ô không đọc được là null, ô để trống là "". Không có biểu thì null.
- "han_nhan": hạn chót nhận báo giá "YYYY-MM-DD" hoặc null; "han_gio": giờ của hạn chót như in.
- "sua_tay": từng chỗ sửa, ghi thêm bằng tay (không kể chữ ký, số và ngày điền tay).
- "thieu_trang": true nếu bản ký thiếu trang.
- "sua_doi": chỉ khi có phần BẢN APP XUẤT: các chỗ câu chữ của bản ký khác bản app, mỗi chỗ {"cu": đoạn ngắn chép NGUYÊN VĂN từ bản app, "moi": đoạn tương ứng trên bản ký, "" nếu bị bỏ}.
- "ghi_chu": điều cần người dùng xem, ngắn gọn.

QUY TẮC:
- Mọi giá trị chép từ BẢN KÝ, không chép từ dữ liệu app. Không bịa; không đọc được thì null.
- Số viết trơn, đọc theo cách viết Việt Nam: "1.200.000" là 1200000.
- "sua_doi" không kể khác biệt về khoảng trắng, xuống dòng, chức danh và tên người ký, chữ ký, số và ngày điền tay; mỗi "cu" nằm trọn trong một đoạn văn.`
