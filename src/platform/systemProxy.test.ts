/*
 * Feeds the proxy reader sample command output in place of real commands, then checks which
 * addresses the settings send through a proxy. Two of the tables become one test for each row, so
 * a failure names its row. Environment variables are passed in as plain objects, so those of the
 * machine that runs the tests play no part.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { proxyFor, readSystemProxy } from './systemProxy.ts'

const mac = `<dictionary> {
  ExceptionsList : <array> {
    0 : *.local
    1 : 169.254/16
  }
  HTTPEnable : 0
  HTTPPort : 8080
  HTTPProxy : off.example
  HTTPSEnable : 1
  HTTPSPort : 3128
  HTTPSProxy : proxy.example
}`
const windows = (server: string, enabled = 1) => `
HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings
    ProxyEnable    REG_DWORD    0x${enabled}
    ProxyOverride    REG_SZ    *.corp.example;<local>
    ProxyServer    REG_SZ    ${server}
`
/**
 * Only https has a host; the http port 8080 alone must not make a proxy.
 */
const gnome = `org.gnome.system.proxy ignore-hosts ['localhost', '10.0.0.0/8']
org.gnome.system.proxy mode 'manual'
org.gnome.system.proxy.http host ''
org.gnome.system.proxy.http port 8080
org.gnome.system.proxy.https host 'proxy.example'
org.gnome.system.proxy.https port 3128`

const proxy = 'http://proxy.example:3128'
const none = { http: null, https: null, except: [] }

for (const [what, platform, text, expected] of [
  ['macOS', 'darwin', mac, { http: null, https: proxy, except: ['*.local', '169.254/16'] }],
  [
    'Windows, one for all',
    'win32',
    windows('proxy.example:3128'),
    { http: proxy, https: proxy, except: ['*.corp.example', '<local>'] },
  ],
  [
    'Windows, one for each',
    'win32',
    windows('http=other:80;https=proxy.example:3128'),
    { http: 'http://other:80', https: proxy, except: ['*.corp.example', '<local>'] },
  ],
  ['Windows, turned off', 'win32', windows('proxy.example:3128', 0), none],
  ['GNOME', 'linux', gnome, { http: null, https: proxy, except: ['localhost', '10.0.0.0/8'] }],
  ['GNOME, turned off', 'linux', gnome.replace('manual', 'none'), none],
  ['a system without such settings', 'linux', null, none],
] as const) {
  test(`the proxy of the system: ${what}`, async () => {
    // A null text makes the command reject, as `execFile` does for a program that isn't installed;
    // the reader has to turn that into no proxy.
    const run = async () => text ?? assert.fail('No such program')
    assert.deepEqual(await readSystemProxy({}, platform, run), expected)
  })
}

test('the environment comes before the system', async () => {
  // This names the same https proxy as the rows below, so in the first two rows only the
  // exceptions show which source was used.
  const run = async () => mac
  for (const [env, http, https] of [
    [{ HTTPS_PROXY: proxy }, null, proxy],
    [{ https_proxy: 'proxy.example:3128' }, null, proxy],
    [{ all_proxy: 'socks5h://[::1]:1080', https_proxy: proxy }, 'socks5://[::1]:1080', proxy],
  ] as const) {
    const read = readSystemProxy({ ...env, no_proxy: 'a.example, .b.example' }, 'darwin', run)
    assert.deepEqual(await read, { http, https, except: ['a.example', '.b.example'] })
  }
})

for (const [address, except, isProxied] of [
  ['https://api.example/v1', '', true],
  ['http://api.example/v1', '', false],
  ['https://localhost:1234', '', false],
  ['https://127.0.0.5', '', false],
  ['https://[::1]:8080', '', false],
  ['https://api.example', 'example', false],
  ['https://api.example', '.api.example', false],
  ['https://myapi.example', 'api.example', true],
  ['https://api.example', '*.example', false],
  ['https://192.168.1.7', '192.168.*', false],
  ['https://10.1.2.3', '10.0.0.0/8', false],
  ['https://11.1.2.3', '10.0.0.0/8', true],
  ['https://11.1.2.3', '169.254/16', true],
  ['https://nas', '<local>', false],
  ['https://nas.example', '<local>', true],
  ['https://api.example', '*', false],
] as const) {
  test(`${address} ${isProxied ? 'goes' : 'does not go'} by the proxy, except ${except}`, () => {
    // There is no http proxy in these settings, which is why the plain http row expects null
    // although no exception applies to it.
    const settings = { http: null, https: proxy, except: [except] }
    assert.equal(proxyFor(new URL(address), settings), isProxied ? proxy : null)
  })
}
