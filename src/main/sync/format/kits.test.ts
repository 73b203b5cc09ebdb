import assert from 'node:assert/strict'
import { before, test } from 'node:test'
import { initSodium, na } from './crypto.ts'
import { newPersonKeys, personKeysText } from './keys.ts'
import { kitFileName, makeRecoveryKit, openKit, RecoveryKitError } from './kits.ts'

before(initSodium)

test('a kit opens with its code, however that is typed', () => {
  const person = newPersonKeys()
  const keys = personKeysText(person)
  const { file, code } = makeRecoveryKit(person, 'Ana')
  assert.match(code, /^([A-Z2-7]{4} ){7}[A-Z2-7]{4}$/)
  const text = `\uFEFF${JSON.stringify(file, null, 2)}\n`
  for (const typed of [
    code,
    code.toLowerCase().replaceAll(' ', '-'),
    code.replaceAll(' ', ''),
    `${code.slice(0, 20)}\n\u00a0${code.slice(20)} `,
  ]) {
    assert.equal(personKeysText(openKit({ file: text, code: typed })), keys)
  }
  assert.equal(personKeysText(openKit({ file, code })), keys)

  const second = makeRecoveryKit(person, 'Ana')
  assert.notEqual(second.code, code)
  assert.equal(personKeysText(openKit(second)), keys)
})

test('a kit that doesn’t open says why', () => {
  const { file, code } = makeRecoveryKit(newPersonKeys(), 'Ana')
  const other = makeRecoveryKit(newPersonKeys(), 'Ben')
  const noKit = 'That file isn’t a Brindlewick recovery kit.'
  const oddCode = 'That recovery code doesn’t look right. Check it and try again.'
  const wrongCode = 'That recovery code doesn’t open this kit.'
  const damaged = 'This recovery kit is damaged.'
  for (const [kit, message] of [
    [{ file: JSON.stringify(file).padEnd(20_001), code }, noKit],
    [{ file: 'null', code }, noKit],
    [{ file: '{', code }, noKit],
    [{ file: { ...file, format: 'bw-recovery-kit/2' }, code }, noKit],
    [{ file: { ...file, sealed: undefined }, code }, noKit],
    [{ file, code: code.slice(1) }, oddCode],
    [{ file, code: `${code}A` }, oddCode],
    [{ file, code: `0${code.slice(1)}` }, oddCode],
    [{ file, code: other.code }, wrongCode],
    [{ file: { ...file, salt: other.file.salt }, code }, wrongCode],
    [{ file: { ...file, sealed: file.sealed.slice(1) }, code }, wrongCode],
    [{ file: { ...file, nonce: '-' }, code }, wrongCode],
    [{ file: { ...file, personId: other.file.personId }, code }, damaged],
    [{ file: { ...file, salt: undefined }, code }, damaged],
    [{ file: { ...file, salt: 'AAAA' }, code }, damaged],
    [{ file: { ...file, salt: 'A'.repeat(100) }, code }, damaged],
  ] as const) {
    assert.throws(() => openKit(kit), new RecoveryKitError(message))
  }
})

test('no secret of a kit is left in memory, whether it opens or not', (t) => {
  const person = newPersonKeys()
  const { file, code } = makeRecoveryKit(person, 'Ana')
  const other = makeRecoveryKit(newPersonKeys(), 'Ben')
  const { mock } = t.mock.method(na(), 'memzero')
  for (const [what, work, secrets] of [
    ['made', () => makeRecoveryKit(person, 'Ana'), 3],
    ['opened', () => openKit({ file, code }), 3],
    ['of another code', () => openKit({ file, code: other.code }), 2],
    ['without its salt', () => openKit({ file: { ...file, salt: '' }, code }), 1],
    ['of another person', () => openKit({ file: { ...file, personId: '' }, code }), 5],
  ] as const) {
    mock.resetCalls()
    try {
      work()
    } catch {} // The last three are refused.
    assert.equal(mock.callCount(), secrets, what)
  }
})

test('a kit file is named after its person, as far as every disk takes it', () => {
  assert.equal(kitFileName('田中 さん'), 'Brindlewick-recovery-kit-田中 さん.json')
  assert.equal(kitFileName('Team: Ops/QA'), 'Brindlewick-recovery-kit-Team OpsQA.json')
  for (const name of ['  ', '?!', '']) {
    assert.equal(kitFileName(name), 'Brindlewick-recovery-kit-me.json')
  }
})
