/** Whether and how the window draws WebGL. */
type WebGLSupport = 'none' | 'software' | 'hardware'

const SOFTWARE_RENDERER = /swiftshader|llvmpipe|softpipe|lavapipe|basic render|\bwarp\b|software/i

let known: WebGLSupport | undefined

/** Found out once. */
export function getWebGLSupport(): WebGLSupport {
  known ??= detectWebGLSupport()
  return known
}

export function hasWebGL(): boolean {
  return getWebGLSupport() !== 'none'
}

/** Whether a graph shows in three dimensions until the person chooses. */
export function defaultGraph3d(): boolean {
  return getWebGLSupport() === 'hardware'
}

function isSoftwareRenderer(name: string): boolean {
  return SOFTWARE_RENDERER.test(name)
}

export function detectWebGLSupport(contextOf = webglContext): WebGLSupport {
  try {
    const fast = contextOf(true)
    const context = fast ?? contextOf(false)
    if (!context) return 'none'
    const info = context.getExtension('WEBGL_debug_renderer_info')
    const renderer = info && context.getParameter(info.UNMASKED_RENDERER_WEBGL)
    // A window has only a few of them.
    context.getExtension('WEBGL_lose_context')?.loseContext()
    return fast && !isSoftwareRenderer(String(renderer)) ? 'hardware' : 'software'
  } catch {
    return 'none'
  }
}

function webglContext(failIfMajorPerformanceCaveat: boolean): WebGLRenderingContext | null {
  const canvas = document.createElement('canvas')
  const options = { failIfMajorPerformanceCaveat }
  return (canvas.getContext('webgl2', options) ??
    canvas.getContext('webgl', options)) as WebGLRenderingContext | null
}
