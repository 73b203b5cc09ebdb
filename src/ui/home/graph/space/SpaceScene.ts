/*
 * Draws the graph with WebGL and turns pointer, wheel and commands into camera moves and
 * callbacks. `setPicture` and `mark` store what is to be shown, pass it on to the graph and the
 * labels, and wake the pump, which calls `#draw`. Camera moves go through `#move`, which `#draw`
 * follows frame by frame. `#hasMoved` decides who owns the camera: while it is false, each picture
 * and each resize fits the graph anew, and once the person zooms, turns or drags, the view is left
 * alone until `followGraph`. After `close` a scene can't be used again.
 */
import {
  AmbientLight,
  Color,
  DirectionalLight,
  PerspectiveCamera,
  Plane,
  Raycaster,
  Scene,
  Vector2,
  Vector3,
  WebGLRenderer,
} from 'three'
import { TrackballControls } from 'three/examples/jsm/controls/TrackballControls.js'
import {
  continuousFrameMs,
  createFramePump,
  IDLE_MS,
} from '../../../foundation/drawing/framePump.ts'
import { prefersLessMotion } from '../../../foundation/drawing/lessMotion.ts'
import { INPUT_IDLE_MS, watchInput } from '../../../foundation/drawing/watchInput.ts'
import { type GraphNode, nodeTitle } from '../graphNodes.ts'
import type { Picture } from '../layout/GraphLayout.ts'
import { nodeTowards } from '../nodeKeys.ts'
import { createIdleSpin } from './idleSpin.ts'
import { pickNode } from './pickNode.ts'
import { SpaceGraph, type SpaceMarks } from './SpaceGraph.ts'
import { SpaceLabels } from './SpaceLabels.ts'
import { fitCamera } from './spaceCamera.ts'

interface SceneOptions {
  onHover: (key: string | null) => void
  onNodeClick: (node: GraphNode) => void
  /** A node is dragged there, or let go. */
  onHold: (key: string, at: readonly number[] | null) => void
}

/**
 * Position and target move together, so that the view doesn't swing on the way. `start` is on the
 * clock of `performance.now()`.
 */
interface CameraMove {
  from: { position: Vector3; target: Vector3 }
  to: { position: Vector3; target: Vector3 }
  start: number
  duration: number
}

const FIT_MS = 600
const ZOOM_MS = 250
const GLIDE_MS = 1500
const DRAG_THRESHOLD_PX = 3

/** The graph in space, its camera, and what the pointer does there. Without WebGL it throws. */
export class SpaceScene {
  readonly #host: HTMLElement
  readonly #options: SceneOptions
  /**
   * This is what throws without WebGL, before the constructor has touched the host.
   */
  readonly #renderer = new WebGLRenderer({ antialias: true })
  readonly #scene = new Scene()
  readonly #camera = new PerspectiveCamera(50, 1, 1, 100_000)
  readonly #controls: TrackballControls
  readonly #graph = new SpaceGraph()
  readonly #labels = new SpaceLabels()
  /**
   * Its signal ends the listeners, the resize observer and a drag under way.
   */
  readonly #closing = new AbortController()
  readonly #pump = createFramePump({
    draw: () => this.#draw(),
    continuousMs: continuousFrameMs(),
    holding: () => this.#isHeld,
  })
  #picture: Picture | null = null
  #marks: SpaceMarks | null = null
  #move: CameraMove | null = null
  #hovered: GraphNode | null = null
  /** The pointer is down on the graph. */
  #isHeld = false
  /** The person has chosen a view: the camera doesn't follow the graph any more. */
  #hasMoved = false

  constructor(host: HTMLElement, options: SceneOptions) {
    this.#host = host
    this.#options = options
    // Away from the origin, where the target of the controls is, so there is a direction to look
    // in before the first fit.
    this.#camera.position.z = 500
    // From above, wherever the camera goes.
    const light = new DirectionalLight(0xffffff, 1.4)
    light.position.set(0, 1, 1)
    // Light and target both hang on the camera and turn with it.
    this.#camera.add(light, light.target)
    // The camera is part of the scene for the sake of its light, which would otherwise not be
    // rendered.
    this.#scene.add(this.#camera, new AmbientLight(0xffffff, 2.2), this.#graph.object)
    const canvas = this.#renderer.domElement
    host.append(canvas, this.#labels.canvas)

    this.#controls = new TrackballControls(this.#camera, canvas)
    this.#controls.keys = ['', '', ''] // letters are typed elsewhere
    this.#controls.rotateSpeed = 2.5
    // Fires when the person takes hold of the camera. A move still under way must end, or it would
    // pull against the hand.
    this.#controls.addEventListener('start', () => {
      this.#hasMoved = true
      this.#move = null
    })
    this.#listen(canvas)
    const observer = new ResizeObserver(() => this.#resize())
    observer.observe(host)
    this.#closing.signal.addEventListener('abort', () => observer.disconnect())
    // Sets the first size at once, without waiting for the observer.
    this.#resize()
  }

  setPicture(picture: Picture) {
    this.#picture = picture
    this.#graph.setPicture(picture)
    // The labels store indices of nodes, which hold for one picture, so they are chosen again with
    // each.
    if (this.#marks) this.#labels.choose(picture, this.#marks)
    // Without a duration, since the next picture of a running layout may follow in a few
    // milliseconds.
    if (!this.#hasMoved) this.#fit(0)
    this.#pump.wake()
  }

  mark(marks: SpaceMarks) {
    this.#marks = marks
    // The same colour that dimmed nodes fade towards and names are outlined with.
    this.#scene.background = new Color(marks.colors.card)
    this.#graph.mark(marks)
    if (this.#picture) this.#labels.choose(this.#picture, marks)
    this.#pump.wake()
  }

  /** From now on the camera keeps the whole graph in view. */
  followGraph(duration = FIT_MS) {
    this.#hasMoved = false
    this.#fit(duration)
  }

  zoomBy(factor: number) {
    // Otherwise the next picture would fit the graph again and undo the zoom.
    this.#hasMoved = true
    const target = this.#controls.target.clone()
    // Divides the distance from the target and keeps the direction: at 500, a factor of 1.25 leads
    // to 400 and 0.8 to 625.
    const position = this.#camera.position.clone().sub(target).divideScalar(factor).add(target)
    this.#moveCamera({ position, target }, ZOOM_MS)
  }

  /** The nearest node on the side of an arrow key, as one sees the graph; null when there is none. */
  nodeTowards(from: GraphNode, key: string): GraphNode | null {
    const index = this.#picture?.indexOf.get(from.key)
    if (!this.#picture || index === undefined) return null
    const { data, positions } = this.#picture
    // Two numbers for each node, as the flat `nodeTowards` expects them.
    const seen = new Float32Array(2 * data.nodes.length)
    const place = new Vector3()
    // Also renews the inverse matrix used below, as the camera may have moved since the last
    // frame.
    this.#camera.updateMatrixWorld()
    for (const node of data.nodes.keys()) {
      const { x, y, z } = place
        .fromArray(positions, 3 * node)
        .applyMatrix4(this.#camera.matrixWorldInverse)
      // Those behind the camera keep their side.
      const depth = Math.max(-z, this.#camera.near)
      // Dividing by the depth gives the perspective, and y is turned round because it grows
      // downwards on a screen: (10, 5, -100) becomes (0.1, -0.05). The scale is the same both
      // ways, so the angle of view needn't be reckoned in.
      seen.set([x / depth, -y / depth], 2 * node)
    }
    const next = nodeTowards(seen, index, key)
    return next === null ? null : data.nodes[next]!
  }

  /** Moves the camera only if the node is out of sight. */
  bringInSight({ key }: GraphNode) {
    const index = this.#picture?.indexOf.get(key)
    if (!this.#picture || index === undefined) return
    const { x, y, z } = new Vector3()
      .fromArray(this.#picture.positions, 3 * index)
      .project(this.#camera)
    // In sight, x and y lie between -1 and 1. A z above 1 is behind the camera or too far away.
    if (Math.max(Math.abs(x), Math.abs(y), z) > 1) this.followGraph()
  }

  /** Turns slowly while somebody may be watching; gives what ends it. */
  spin(speed: number): () => void {
    this.#pump.setStep(
      createIdleSpin({
        camera: this.#camera,
        target: this.#controls.target,
        speed,
        // A turning graph would slip away from under the pointer, and would disturb a camera move.
        holdsStill: () => this.#isHeld || this.#hovered !== null || this.#move !== null,
      }),
    )
    const ended = new AbortController()
    const { signal } = ended
    let isOnScreen = true
    let isPresent = true
    // Each of the sources below changes one condition and calls this, which weighs them together.
    const look = () =>
      this.#pump.setContinuous(
        isOnScreen && isPresent && document.visibilityState === 'visible' && document.hasFocus(),
      )
    const observer = new IntersectionObserver((entries) => {
      // Several changes may come in one call; the last is the newest.
      isOnScreen = entries.at(-1)!.isIntersecting
      look()
    })
    observer.observe(this.#host)
    const stopWatching = watchInput(window, INPUT_IDLE_MS, (isThere) => {
      isPresent = isThere
      look()
    })
    document.addEventListener('visibilitychange', look, { signal })
    window.addEventListener('focus', look, { signal })
    window.addEventListener('blur', look, { signal })
    look()
    // Takes back the listeners and observers as well as the step, so that a later `spin` starts
    // afresh.
    return () => {
      ended.abort()
      observer.disconnect()
      stopWatching()
      this.#pump.setContinuous(false)
      this.#pump.setStep(null)
    }
  }

  close() {
    // Comes first, so that no event or resize reaches parts that are already disposed of.
    this.#closing.abort()
    this.#pump.destroy()
    this.#controls.dispose()
    this.#graph.dispose()
    this.#renderer.dispose()
    // Otherwise the window keeps the context, and has only a few of them.
    this.#renderer.forceContextLoss()
    // Removes both canvases, which the constructor put there.
    this.#host.replaceChildren()
  }

  #draw() {
    // The order matters: the move sets position and target, the controls turn the camera towards
    // the target, rendering renews its matrices, and the labels project with them. Labels drawn
    // earlier would trail a frame behind the nodes.
    this.#followMove()
    this.#controls.update()
    this.#renderer.render(this.#scene, this.#camera)
    if (this.#picture && this.#marks) {
      this.#labels.draw(this.#picture, this.#marks, this.#camera)
    }
  }

  #resize() {
    const { clientWidth: width, clientHeight: height } = this.#host
    // A hidden host has no size, and the aspect would be NaN, 0 or Infinity. The old size stays
    // until the observer reports a new one.
    if (width === 0 || height === 0) return
    this.#renderer.setPixelRatio(devicePixelRatio)
    this.#renderer.setSize(width, height)
    // In device pixels, for sharp letters; style sheets keep the canvas as large as the host.
    // Setting the size also clears it, hence the wake below.
    this.#labels.canvas.width = width * devicePixelRatio
    this.#labels.canvas.height = height * devicePixelRatio
    this.#camera.aspect = width / height
    this.#camera.updateProjectionMatrix()
    // The controls remember where their element lies and how large it is, and reckon the pointer
    // from that.
    this.#controls.handleResize()
    if (!this.#hasMoved) this.#fit(0)
    this.#pump.wake()
  }

  #fit(duration: number) {
    if (!this.#picture) return
    const { clientHeight } = this.#host
    const to = fitCamera(this.#picture, this.#camera, this.#controls.target, clientHeight)
    // Without a view to go to, the camera stays where it is.
    if (to) this.#moveCamera(to, duration)
  }

  #moveCamera(to: CameraMove['to'], wantedDuration: number) {
    const duration = prefersLessMotion() ? 0 : wantedDuration
    // Starts from where the camera is now, so a move that replaces another one goes on without a
    // jump.
    const position = this.#camera.position.clone()
    const target = this.#controls.target.clone()
    this.#move = { from: { position, target }, to, start: performance.now(), duration }
    // Done at once instead of with the next frame, so the camera is already in place when this
    // returns.
    if (duration === 0) this.#followMove()
    this.#pump.wake(duration + IDLE_MS)
  }

  #followMove() {
    if (!this.#move) return
    const { from, to, start, duration } = this.#move
    // A duration of 0 is taken apart, because the division could give NaN.
    const done = duration === 0 ? 1 : Math.min(1, (performance.now() - start) / duration)
    // Fast at first and slow at the end: after half the time, 1 - 0.5³ = 0.875 of the way is done.
    const eased = 1 - (1 - done) ** 3
    this.#camera.position.lerpVectors(from.position, to.position, eased)
    this.#controls.target.lerpVectors(from.target, to.target, eased)
    // At the end the move is dropped, which gives the camera back to the controls and lets the
    // spin go on.
    if (done === 1) this.#move = null
  }

  #listen(canvas: HTMLCanvasElement) {
    const { signal } = this.#closing
    // Before the camera's controls, which listen to the canvas.
    const early = { capture: true, signal }
    this.#host.addEventListener('pointerdown', (event) => this.#press(event), early)
    this.#host.addEventListener(
      'pointermove',
      (event) => {
        this.#pump.wake()
        // With a button down, the graph is being turned or a node dragged, and what passes under
        // the pointer doesn't count.
        if (event.buttons === 0) this.#hover(this.#nodeAt(event))
      },
      early,
    )
    // A drag may leave the host and come back, and keeps its node marked meanwhile.
    this.#host.addEventListener('pointerleave', () => !this.#isHeld && this.#hover(null), {
      signal,
    })
    // Stopped on its way down, the wheel doesn't reach the controls, which would zoom and keep the
    // page from scrolling.
    this.#host.addEventListener(
      'wheel',
      (event) => {
        // Without a key it scrolls Home.
        if (event.ctrlKey || event.metaKey) this.#pump.wake()
        else event.stopPropagation()
      },
      early,
    )
    for (const type of ['pointerup', 'pointercancel']) {
      // On the window, because the pointer may be let go outside the graph.
      window.addEventListener(
        type,
        () => {
          if (!this.#isHeld) return
          this.#isHeld = false
          // The controls let the camera glide on after a turn, and that needs frames too.
          this.#pump.wake(GLIDE_MS)
        },
        early,
      )
    }
    canvas.addEventListener('webglcontextrestored', () => this.#pump.wake(), { signal })
  }

  #press(event: PointerEvent) {
    // Also for a press beside the nodes or with another button, where the controls take over.
    this.#isHeld = true
    this.#pump.wake()
    const node = event.button === 0 ? this.#nodeAt(event) : null
    if (!node) return
    // Works because this listener catches the event on the host before it gets to the canvas.
    event.stopPropagation() // the camera stays
    this.#followNode(node, event)
  }

  /** Until the pointer is let go: a click, or the node goes where the pointer goes. */
  #followNode(node: GraphNode, press: PointerEvent) {
    const ended = new AbortController()
    const signal = AbortSignal.any([ended.signal, this.#closing.signal])
    // The node was found in this same picture just before, so it is there.
    const index = this.#picture!.indexOf.get(node.key)!
    const place = new Vector3().fromArray(this.#picture!.positions, 3 * index)
    const facing = this.#camera.getWorldDirection(new Vector3())
    // The plane goes through the node and faces the camera, so a dragged node keeps its depth. It
    // is set once, at the press, and doesn't follow the layout.
    const plane = new Plane().setFromNormalAndCoplanarPoint(facing, place)
    let isDragged = false

    window.addEventListener(
      'pointermove',
      (event) => {
        const way = Math.hypot(event.clientX - press.clientX, event.clientY - press.clientY)
        // Once a drag, it stays one, even if the pointer comes back. A way of (2, 2) is about 2.8
        // pixels and still a click; (3, 0) is a drag.
        isDragged ||= way >= DRAG_THRESHOLD_PX
        if (!isDragged) return
        // Dragging sets the layout in motion, and fitting its pictures would move the camera under
        // the hand.
        this.#hasMoved = true
        const at = this.#rayAt(event).intersectPlane(plane, new Vector3())
        // A ray that misses the plane gives null, and the node stays where it was held last.
        if (at) this.#options.onHold(node.key, at.toArray())
      },
      { signal },
    )
    const end = (event: PointerEvent) => {
      // Removes the three listeners of this press, including the one that is running.
      ended.abort()
      // A drag lets the node go even when it is cancelled; a cancelled press without a drag does
      // nothing.
      if (isDragged) this.#options.onHold(node.key, null)
      else if (event.type === 'pointerup') this.#options.onNodeClick(node)
    }
    window.addEventListener('pointerup', end, { signal })
    window.addEventListener('pointercancel', end, { signal })
  }

  #hover(node: GraphNode | null) {
    // Compares keys and not nodes, so another object for the same node is no news. Without this,
    // each pointer movement would call `onHover`.
    if (node?.key === this.#hovered?.key) return
    this.#hovered = node
    this.#host.title = node ? nodeTitle(node) : ''
    this.#host.style.cursor = node ? 'pointer' : ''
    this.#options.onHover(node?.key ?? null)
  }

  #nodeAt(event: PointerEvent): GraphNode | null {
    if (!this.#picture) return null
    const index = pickNode(this.#rayAt(event), this.#picture)
    return index === null ? null : this.#picture.data.nodes[index]!
  }

  #rayAt({ clientX, clientY }: PointerEvent) {
    // Measured for each event, as the host moves when the page scrolls.
    const { left, top, width, height } = this.#host.getBoundingClientRect()
    // From pixels to the range of the camera, -1 to 1 with y upwards: 200 pixels into a width of
    // 800 gives -0.5, and the top edge gives 1.
    const point = new Vector2(
      ((clientX - left) / width) * 2 - 1,
      1 - ((clientY - top) / height) * 2,
    )
    const raycaster = new Raycaster()
    raycaster.setFromCamera(point, this.#camera)
    return raycaster.ray
  }
}
