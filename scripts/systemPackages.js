// What the computer itself has to have: a browser, and a library that the pinned Node uses.

import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync } from 'node:fs'
import { BROWSER_SETTING, findBrowser } from '../src/platform/window/findBrowser.js'

const CHROME = 'google-chrome-stable_current_amd64.deb'

/** How each system gets both. A distribution made of another one has the same packages. */
const COMMANDS = {
  // Its Chromium is a snap package, which may not use the hidden folder where our data lies.
  ubuntu: `wget -P /tmp https://dl.google.com/linux/direct/${CHROME} && sudo apt install libatomic1 /tmp/${CHROME}`,
  debian: 'sudo apt install chromium libatomic1',
  fedora: 'sudo dnf install chromium libatomic',
  arch: 'sudo pacman -S chromium',
  suse: 'sudo zypper install chromium libatomic1',
  darwin: 'open https://www.google.com/chrome',
  win32: 'winget install Google.Chrome',
}

export function hasSystemPackages() {
  // If the person has named a browser, the application tells them when that is no program.
  const hasBrowser = process.env[BROWSER_SETTING] || findBrowser()
  return Boolean(hasBrowser) && !lacksLibrary()
}

/** Installs them where nobody has to be asked for a password. Everybody else reads how to. */
export async function getSystemPackages() {
  const system = systemName()
  if (system === 'debian') await install()
  if (hasSystemPackages()) return
  const command = COMMANDS[system]
  throw new Error(
    'Brindlewick needs Chromium, Chrome, Edge or Brave, which draws its window' +
      (process.platform === 'linux' ? ', and the library libatomic' : '') +
      (command ? `: ${command}` : '.'),
  )
}

async function install() {
  const isRoot = process.getuid() === 0
  const asRoot = isRoot ? ['env'] : ['sudo', '-n', 'env']
  if (!isRoot && (process.stdin.isTTY || !(await succeeds([...asRoot, 'true'], 'ignore')))) return
  console.log('Installing Chromium, which draws the window…')
  const apt = [...asRoot, 'DEBIAN_FRONTEND=noninteractive', 'apt-get', '-qq']
  const onlyErrors = ['ignore', 'ignore', 'inherit']
  if (!(await succeeds([...apt, 'update'], onlyErrors))) return
  // Without its sandbox, Chromium may start for nobody but root.
  const packages = ['chromium', 'chromium-sandbox', 'libatomic1']
  await succeeds([...apt, 'install', '-y', '--no-install-recommends', ...packages], onlyErrors)
}

async function succeeds([program, ...args], stdio) {
  try {
    const [code] = await once(spawn(program, args, { stdio }), 'close')
    return code === 0
  } catch {
    return false // there is no such program
  }
}

function lacksLibrary() {
  if (process.platform !== 'linux') return false
  const { status, stdout } = spawnSync('/sbin/ldconfig', ['-p'], { encoding: 'utf8' })
  return status === 0 && !stdout.includes('libatomic.so.1')
}

/** The Linux distribution, or the one that it is made of; elsewhere the system's name. */
function systemName() {
  if (process.platform !== 'linux') return process.platform
  const release = '/etc/os-release'
  const names = existsSync(release) ? readFileSync(release, 'utf8').match(/^ID(_LIKE)?=.*/gm) : null
  return Object.keys(COMMANDS).find((name) => names?.some((line) => line.includes(name)))
}
