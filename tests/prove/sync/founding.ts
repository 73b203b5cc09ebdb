import { signValue } from '../../../src/main/sync/format/crypto.ts'
import { type DeviceKeys, FORMAT } from '../../../src/main/sync/format/ids.ts'
import type { LibraryFile } from '../../../src/main/sync/format/libraryFile.ts'
import type { MemberListRecord } from '../../../src/main/sync/format/records.ts'
import {
  addMember,
  attachPc,
  byPc,
  foundLibrary,
  newPerson,
  nextVersion,
  type TestPerson,
} from '../../../src/main/sync/members/testTeam.ts'

export type SharedLibrary = {
  /** As each computer names it; 'local' is the personal one. */
  id: string
  file: LibraryFile
  chain: MemberListRecord[]
}

/** Ana shares her personal library with her second computer, and another one with Dan and Eva. */
export function foundLibraries(): { pcs: DeviceKeys[]; libraries: SharedLibrary[] } {
  const [ana, dan, eva] = [newPerson(2), newPerson(), newPerson()]
  return {
    pcs: [ana, dan, eva].flatMap((person) => person.pcs),
    libraries: [share('local', ana, []), share('team', ana, [dan, eva])],
  }
}

function share(id: string, owner: TestPerson, others: TestPerson[]): SharedLibrary {
  const { lib, first } = foundLibrary(owner, id === 'local')
  const { record } = nextVersion(lib, first, byPc(owner.pcs[0]), [
    attachPc(lib, owner, owner.pcs[1]),
    ...others.map((person) => addMember(lib, person, 'owner')),
  ])
  const file: LibraryFile = signValue(
    {
      format: FORMAT,
      kind: 'library',
      createdAt: new Date().toISOString(),
      minReader: 1,
      ...lib,
    },
    owner.keys.signPrivateKey,
  )
  return { id, file, chain: [first.record, record] }
}
