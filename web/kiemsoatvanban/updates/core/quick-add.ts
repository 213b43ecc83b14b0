// What the AI is asked about a law that the register lacks.
export const QUICK_ADD_PROMPT = `Hãy tìm trên Google văn bản pháp luật Việt Nam có số hiệu và tên mà người dùng gửi.
Chỉ trả lời MỘT đối tượng JSON với các khóa: "type" (luat, boluat, nghidinh, thongtu hoặc quyetdinh), "number", "title" (tên đầy đủ), "issuedBy", "issuedDate" và "effectiveDate" (YYYY-MM-DD), "status" (active, expired hoặc amended), "summary", "keywords".
Không tìm thấy thì trả lời {}. Không bịa.`
