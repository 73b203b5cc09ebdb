/**
 * The proxy through which this computer reaches the internet: from the environment, else
 * from the system's settings. Proxies that a script chooses are not followed.
 */

import { execFile } from 'node:child_process'
import { BlockList, isIP } from 'node:net'
import { promisify } from 'node:util'

export interface SystemProxy {
  /** The proxies' addresses, for the two kinds of addresses. */
  http: string | null
  https: string | null
  /** Hosts that are reached without one. */
  except: string[]
}

/**
 * Rejects when the command can't be run or fails; `readSystemProxy` takes that as a system without
 * a proxy.
 */
type Run = (command: string, args: string[]) => Promise<string>

/**
 * The same object is handed out each time, so changing its list would show in later answers.
 */
const NONE: SystemProxy = { http: null, https: null, except: [] }
const COMMAND_LIMIT_MS = 3000
/**
 * The raw string keeps the backslashes; in an ordinary one, "\S" would become "S".
 */
const WINDOWS_KEY = String.raw`HKCU\Software\Microsoft\Windows\CurrentVersion\Internet Settings`

export async function readSystemProxy(
  env: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
  run: Run = runHidden,
): Promise<SystemProxy> {
  // One proxy variable is enough to leave the system's settings unread, its exceptions included.
  const fromEnvironment = readEnvironment(env)
  if (fromEnvironment) return fromEnvironment
  // The `await` in each return matters: without it, a rejected command would pass by this `catch`.
  try {
    if (platform === 'darwin') return readMac(await run('scutil', ['--proxy']))
    if (platform === 'win32') return readWindows(await run('reg', ['query', WINDOWS_KEY]))
    return readGnome(await run('gsettings', ['list-recursively', 'org.gnome.system.proxy']))
  } catch {
    return NONE // a system without such settings
  }
}

/** The proxy for one address; null: none. What runs on this computer never needs one. */
export function proxyFor(address: URL, proxy: SystemProxy): string | null {
  // A URL writes an IPv6 host as "[::1]", but `isIP` and the patterns need it without brackets.
  const host = address.hostname.replace(/^\[|\]$/g, '').toLowerCase()
  if (isLoopback(host) || proxy.except.some((pattern) => matches(host, pattern))) return null
  return address.protocol === 'https:' ? proxy.https : proxy.http
}

function readEnvironment(env: NodeJS.ProcessEnv): SystemProxy | null {
  // The lower-case name wins, and an empty variable counts as one that isn't set.
  const read = (name: string) => env[name] || env[name.toUpperCase()] || null
  const proxy = (name: string) => {
    const server = read(name) ?? read('all_proxy')
    // With "socks5h", the proxy looks up the names: it always does.
    return server && withScheme(server.replace(/^socks5h:/i, 'socks5:'))
  }
  const [http, https] = [proxy('http_proxy'), proxy('https_proxy')]
  // With `no_proxy` alone there is no answer from here, and the system is asked.
  if (!http && !https) return null
  return { http, https, except: (read('no_proxy') ?? '').split(/[\s,]+/).filter(Boolean) }
}

function readMac(text: string): SystemProxy {
  // The numbered exceptions land in this map too, under names such as "0", which nobody looks up.
  const fields = new Map(
    [...text.matchAll(/^\s*(\w+) : (.*\S)/gm)].map(([, name, value]) => [name, value]),
  )
  const proxy = (kind: string) =>
    fields.get(`${kind}Enable`) === '1'
      ? withScheme(`${fields.get(`${kind}Proxy`)}:${fields.get(`${kind}Port`)}`)
      : null
  const [, listed = ''] = text.match(/ExceptionsList : <array> {([^}]*)}/) ?? []
  const except = [...listed.matchAll(/^\s*\d+ : (.*\S)/gm)].map(([, host]) => host)
  return { http: proxy('HTTP'), https: proxy('HTTPS'), except }
}

function readWindows(text: string): SystemProxy {
  // Gives the text after the type column, so `ProxyEnable    REG_DWORD    0x1` yields "0x1".
  const value = (name: string) =>
    text.match(new RegExp(`^\\s*${name}\\s+REG_\\w+\\s+(.*\\S)`, 'm'))?.[1]
  const server = value('ProxyServer')
  if (value('ProxyEnable') !== '0x1' || !server) return NONE
  // One for everything, or a list such as "http=one:80;https=other:80".
  const proxy = (kind: string) => {
    if (!server.includes('=')) return withScheme(server)
    // The "=" belongs to the comparison, or "http" would also find the entry for "https". From
    // "http=other:80", the slice at 5 leaves "other:80".
    const listed = server.split(';').find((entry) => entry.startsWith(`${kind}=`))
    return listed ? withScheme(listed.slice(kind.length + 1)) : null
  }
  const except = (value('ProxyOverride') ?? '').split(';').filter(Boolean)
  return { http: proxy('http'), https: proxy('https'), except }
}

function readGnome(text: string): SystemProxy {
  // The space after the schema keeps an empty `schema` from matching lines of `.http` or `.https`.
  // Values keep their quotes, hence the comparison with "'manual'" below.
  const value = (schema: string, name: string) =>
    text.match(new RegExp(`^org\\.gnome\\.system\\.proxy${schema} ${name} (.*)$`, 'm'))?.[1] ?? ''
  if (value('', 'mode') !== "'manual'") return NONE
  const proxy = (kind: string) => {
    const host = value(`.${kind}`, 'host').replaceAll("'", '')
    return host === '' ? null : withScheme(`${host}:${value(`.${kind}`, 'port')}`)
  }
  const except = [...value('', 'ignore-hosts').matchAll(/'([^']*)'/g)].map(([, host]) => host)
  return { http: proxy('http'), https: proxy('https'), except }
}

const withScheme = (server: string) => (server.includes('://') ? server : `http://${server}`)

function isLoopback(host: string): boolean {
  return /^(localhost|.*\.localhost|127(\.\d+){3}|::1)$/.test(host)
}

/** Patterns are a host, a domain with or without its dot, one with stars, or a subnet. */
function matches(host: string, pattern: string): boolean {
  const name = pattern.trim().toLowerCase()
  // A name without dots, such as "nas". IPv6 addresses have no dots either, so the colon rules
  // them out.
  if (name === '<local>') return !host.includes('.') && !host.includes(':')
  if (name.includes('/')) return isInSubnet(host, name)
  if (name.includes('*')) {
    // The parts between the stars are escaped, so dots stay dots: "*.example" becomes
    // `^.*\.example$`, which takes "api.example" but not "example".
    return new RegExp(`^${name.split('*').map(RegExp.escape).join('.*')}$`).test(host)
  }
  const domain = name.replace(/^\./, '')
  // The dot before the domain keeps "api.example" from matching "myapi.example". An empty domain
  // would otherwise match a host that ends in a dot.
  return domain !== '' && (host === domain || host.endsWith(`.${domain}`))
}

function isInSubnet(host: string, subnet: string): boolean {
  const [network, prefix] = subnet.split('/')
  const family = { 4: 'ipv4', 6: 'ipv6' }[isIP(host)]
  if (!family || isIP(network) !== isIP(host)) return false
  const list = new BlockList()
  try {
    // Throws when the prefix is no number or is out of range, such as 33 for IPv4.
    list.addSubnet(network, Number(prefix), family as 'ipv4' | 'ipv6')
  } catch {
    return false // no subnet after all
  }
  return list.check(host, family as 'ipv4' | 'ipv6')
}

async function runHidden(command: string, args: string[]): Promise<string> {
  // After the limit the command is killed and the promise rejects, so a command that hangs can't
  // hold up the caller for good.
  const options = { timeout: COMMAND_LIMIT_MS, windowsHide: true }
  const { stdout } = await promisify(execFile)(command, args, options)
  return stdout
}
