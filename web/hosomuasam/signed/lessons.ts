// Lessons from signed copies: the server keeps a record of each document read; here is what all of them agree on.
import { redraw } from '#components/screens'
import { tongHopKinhNghiem } from '#hosomuasam/core/lessons'
import { page } from '#hosomuasam/page'
import { C_KN, type LessonRecord } from '#records/procurement'
import { answered, collection, db, getDocs, limit, orderBy, query } from '#utils/db'
import { me } from '#utils/me'

/** Those of the last few years: the company's habits change. */
const MAX_READ = 2000

/** Without them pages only lack their hints: a failure is logged. */
export async function taiKinhNghiem() {
  try {
    const found = answered(await getDocs(query(collection(db, C_KN), orderBy('luc', 'desc'), limit(MAX_READ))))
    // The oldest first: of equal counts the value that came first wins.
    page.lessons = tongHopKinhNghiem(found.docs.map((one) => one.data() as LessonRecord).reverse(), me.id)
    redraw()
  } catch (error) {
    console.error('đọc kinh nghiệm', error)
  }
}
