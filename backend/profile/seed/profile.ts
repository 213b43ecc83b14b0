// What the people of the sample company have said about themselves.
import { type Personnel, type PersonnelPrivate, PERSONNEL } from '#records/personnel'
import type { SampleRecords } from '#backend/seed/index'

const people: Record<string, Personnel & PersonnelPrivate> = {
  admin: {
    phone: '0900 000 101',
    gender: 'male',
    dateOfBirth: new Date('1984-03-12T00:00+07:00'),
    maritalStatus: 'Đã kết hôn',
    currentAddress: 'Khu nhà ở Công ty, số 3',
    emergencyContact: { name: 'Nguyễn Thị Hạnh', relation: 'Vợ', phone: '0900 000 201' },
    cccd: '000084000101',
  },
  giamsat: {
    phone: '0900 000 102',
    gender: 'female',
    dateOfBirth: new Date('1979-11-02T00:00+07:00'),
  },
  doitruong: {
    phone: '0900 000 103',
    personalEmail: 'doi.pham@mail.example',
    gender: 'male',
    dateOfBirth: new Date('1988-07-25T00:00+07:00'),
    maritalStatus: 'Đã kết hôn',
    placeOfBirth: 'Bình Long',
    ethnicity: 'Kinh',
    permanentAddress: 'Ấp 2, xã Thanh An',
    currentAddress: 'Ấp 2, xã Thanh An',
    emergencyContact: { name: 'Lê Thị Mai', relation: 'Vợ', phone: '0900 000 203' },
    cccd: '000088000103',
  },
  sanxuat: {
    phone: '0900 000 104',
    gender: 'female',
    dateOfBirth: new Date('1995-01-30T00:00+07:00'),
  },
  kiemnghiem: {
    phone: '0900 000 105',
    gender: 'female',
    dateOfBirth: new Date('1992-09-09T00:00+07:00'),
  },
  vanphong: {
    phone: '0900 000 106',
    gender: 'female',
    dateOfBirth: new Date('1990-05-17T00:00+07:00'),
  },
  quandoc: {
    phone: '0900 000 107',
    gender: 'male',
    dateOfBirth: new Date('1981-04-18T00:00+07:00'),
  },
}

export function sample(): SampleRecords {
  const records: SampleRecords = {}
  for (const [uid, { cccd, ...person }] of Object.entries(people)) {
    records[`${PERSONNEL}/${uid}`] = person
    records[`accountRecovery/${uid}`] = { email: `${uid}@mail.example`, verifiedAt: new Date() } // the portal asks for none
    if (cccd) records[`${PERSONNEL}/${uid}/private/info`] = { cccd, updatedAt: new Date() }
  }
  return records
}
