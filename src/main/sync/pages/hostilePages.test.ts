import assert from 'node:assert/strict'
import { test } from 'node:test'
import { getFolders } from '../../library/folders.ts'
import { PAGE_LIMIT_BYTES, pagePath } from '../format/layout.ts'
import type { ChangeLine } from '../format/pages.ts'
import { addMember, newPc, newPerson } from '../members/testTeam.ts'
import { folderChange, type OtherPc, openTestFolder, TEAM } from './testFolder.ts'

type Folder = Awaited<ReturnType<typeof openTestFolder>>
/** Who writes to the folder without being allowed to, or more than that. */
type Attack = (folder: Folder, eva: OtherPc) => void

const PAGE = '9031-01-01-0001'
const bad = folderChange('bad', 'bad')

/** Eva's lines, with the second one changed in some way. */
function alter(change: (line: ChangeLine) => ChangeLine): Attack {
  return (_, eva) => {
    const [first, second] = [eva.add(folderChange('eva', 'eva')), eva.add(bad)]
    eva.send(PAGE, [first, change(second)])
  }
}

const MUCH = 'x'.repeat(100_000)

function setRole({ sign, head }: Folder, role: 'reader') {
  sign([{ type: 'set-role', memberId: head().record.members.at(-1)!.memberId, role }])
}

const ATTACKS: Record<string, { attack: Attack; issues: string[]; names?: string }> = {
  'a line with another time': {
    attack: alter((line) => ({ ...line, h: { ...line.h, ts: '2099-01-01T00:00:00.000Z' } })),
    issues: ['altered'],
  },
  'a line with the signature of another one': {
    attack(_, eva) {
      const [first, second] = [eva.add(folderChange('eva', 'eva')), eva.add(bad)]
      eva.send(PAGE, [first, { ...second, s: first.s }])
    },
    issues: ['altered'],
  },
  'a line signed with a stranger’s key': {
    attack(folder, eva) {
      const stranger = folder.otherPc(newPc())
      eva.add(folderChange('eva', 'eva'))
      const line = stranger.add(bad, { ...eva.lines[0].h, seq: 2 })
      eva.send(PAGE, [...eva.lines, line])
    },
    issues: ['altered'],
  },
  'a member’s page in the folder of another one': {
    attack({ danPc, put }, eva) {
      eva.add(folderChange('eva', 'eva'))
      eva.send()
      put(pagePath(eva.keys.deviceId, '9031-01-01-0002'), danPc.page(PAGE, danPc.lines))
    },
    issues: ['altered'],
  },
  'lines in another order, and twice': {
    attack(_, eva) {
      const lines = ['eva', 'bad'].map((name) => eva.add(folderChange(name, name)))
      eva.send(PAGE, [lines[1], lines[0], lines[1]])
    },
    issues: [],
    names: 'bad,dan,eva',
  },
  'a line of another library': {
    attack(_, eva) {
      eva.add(folderChange('eva', 'eva'))
      eva.add(bad, { libraryId: 'another' })
      eva.send()
    },
    issues: ['altered'],
  },
  'a line under a key that there isn’t yet': {
    attack(_, eva) {
      eva.add(folderChange('eva', 'eva'))
      eva.add(bad, { epoch: 2 })
      eva.send()
    },
    issues: ['altered'],
  },
  'a change that says who made it': {
    attack(_, eva) {
      eva.add(folderChange('eva', 'eva'))
      eva.add({ ...bad, row: { ...bad.row, deviceId: 'dan' } })
      eva.send()
    },
    issues: ['rejected'],
  },
  'a change of more values than anybody writes': {
    attack(_, eva) {
      eva.add(folderChange('eva', 'eva'))
      eva.add({ ...bad, more: Array(300_000).fill(0) })
      eva.send()
    },
    issues: ['rejected'],
  },
  'a reader’s mark that unpacks to far more than a mark': {
    attack(folder, eva) {
      eva.add(folderChange('eva', 'eva'))
      setRole(folder, 'reader')
      eva.add({ kind: 'favorite', op: 'upsert', id: 'x', row: { value: true }, more: MUCH })
      eva.send()
    },
    issues: ['not-allowed'],
    names: 'dan',
  },
  'what a removed member packs': {
    attack({ sign, head }, eva) {
      sign([{ type: 'remove-member', memberId: head().record.members.at(-1)!.memberId }])
      eva.add({ more: MUCH })
      eva.send()
    },
    issues: ['key-pickup'],
    names: 'dan',
  },
  'the page of a removed member': {
    attack({ sign }, eva) {
      eva.add(folderChange('eva', 'eva'))
      const { memberId } = sign([]).record.members.at(-1)!
      sign([{ type: 'remove-member', memberId }])
      eva.send()
    },
    issues: ['key-pickup', 'left-out'],
    names: 'dan',
  },
  'the page of a computer that never belonged to the library': {
    attack({ otherPc }) {
      const stranger = otherPc(newPc())
      stranger.add(bad)
      stranger.send()
    },
    issues: ['unknown-signer'],
    names: 'dan',
  },
  'a page of millions of empty rows': {
    attack({ put }, eva) {
      eva.add(folderChange('eva', 'eva'))
      eva.send()
      put(pagePath(eva.keys.deviceId, '9031-01-01-0002'), '\n'.repeat(60 * PAGE_LIMIT_BYTES))
    },
    issues: ['oversized'],
  },
  'files of other names': {
    attack({ put }, eva) {
      eva.add(folderChange('eva', 'eva'))
      eva.send()
      put(`pages/${eva.keys.deviceId}/${PAGE} (copy).page`, eva.page(PAGE, eva.lines))
    },
    issues: ['unexpected-files'],
  },
}

for (const [what, { attack, issues, names = 'dan,eva' }] of Object.entries(ATTACKS)) {
  test(`${what}: nothing of it is applied, and it stops nobody else`, async (t) => {
    const folder = await openTestFolder(t)
    const eva = newPerson()
    folder.sign([addMember(folder.lib, eva, 'editor')])
    folder.danPc.add(folderChange('dan', 'dan'))
    folder.danPc.send()
    attack(folder, folder.otherPc(eva.pcs[0]))
    for (const _pass of [1, 2]) {
      assert.deepEqual((await folder.sync()).sort(), issues)
      assert.equal(
        getFolders(TEAM)
          .map(({ name }) => name)
          .sort()
          .join(),
        names,
      )
    }
  })
}
