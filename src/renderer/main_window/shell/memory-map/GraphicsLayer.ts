import { collectionColorSchema } from '../../../../shared/memory/memoryDocument.ts'
import type { DrawnLink, DrawnNode } from './mapContents.ts'
import { type MapFrame, sizeCanvas } from './mapFrame.ts'
import type { MemoryMapPalette } from './mapPalette.ts'

/** A canvas that was asked for one way of drawing gives no other, so another one is asked. */
export function hasGraphics() {
  const gl = document.createElement('canvas').getContext('webgl2')
  gl?.getExtension('WEBGL_lose_context')?.loseContext()
  return gl !== null
}

/**
 * Draws dots and lines by the ten thousand. Each kind is one plain list of vertices: without a
 * graphics card, instances take as long as if each were drawn by itself.
 */
export class GraphicsLayer {
  #canvas: HTMLCanvasElement
  #gl: WebGL2RenderingContext
  #dots: Mesh | undefined
  #links: Mesh | undefined
  #content: { nodes: DrawnNode[]; links: DrawnLink[] } = { nodes: [], links: [] }
  #stop = new AbortController()

  constructor(canvas: HTMLCanvasElement, onRestored: () => void) {
    const gl = canvas.getContext('webgl2', { antialias: false, depth: false })
    if (!gl) throw new Error('The graphics card can’t be used any more.')
    this.#canvas = canvas
    this.#gl = gl
    this.#begin()
    // The system may take everything from the graphics card at any time, and gives it back later.
    const { signal } = this.#stop
    canvas.addEventListener('webglcontextlost', (event) => event.preventDefault(), { signal })
    const restore = () => {
      this.#begin()
      onRestored()
    }
    canvas.addEventListener('webglcontextrestored', restore, { signal })
  }

  showNodes(nodes: DrawnNode[]) {
    this.#content.nodes = nodes
    const vertices = new Float32Array(nodes.length * 5)
    let position = 0
    for (const { x, y, firstRadius, largestRadius, color } of nodes) {
      vertices[position++] = x
      vertices[position++] = y
      vertices[position++] = firstRadius
      vertices[position++] = largestRadius
      vertices[position++] = colorNames.indexOf(color)
    }
    this.#dots?.fill(vertices)
  }

  /** Says whether that changes anything. */
  showLinks(links: DrawnLink[]) {
    if (links.length === 0 && this.#content.links.length === 0) return false
    this.#content.links = links
    const vertices = new Float32Array(links.length * linkCorners.length * 6)
    let position = 0
    for (const { edge, source, target } of links)
      for (const corner of linkCorners) {
        vertices[position++] = source.x
        vertices[position++] = source.y
        vertices[position++] = target.x
        vertices[position++] = target.y
        vertices[position++] = corner
        vertices[position++] = edge.type === 'frontmatter' ? 1 : 0
      }
    this.#links?.fill(vertices)
    return true
  }

  /** Takes over the places that the nodes have now. */
  refill() {
    this.showLinks(this.#content.links)
    this.showNodes(this.#content.nodes)
  }

  draw(frame: MapFrame, palette: MemoryMapPalette, withLinks: boolean) {
    const gl = this.#gl
    sizeCanvas(this.#canvas, frame)
    gl.viewport(0, 0, this.#canvas.width, this.#canvas.height)
    gl.clear(gl.COLOR_BUFFER_BIT)
    const { width, height, origin, scale, density } = frame
    const shared = { view: [width, height], frame: [origin.x, origin.y, scale, density] }
    if (withLinks) {
      // Thousands of lines would add up to a solid wall; from close by they lie further apart.
      const thinning = Math.max(0.06, 200 / this.#content.links.length) / Math.sqrt(frame.ratio)
      const linkColors = [palette.edge, palette.edgeStructured].flatMap(blendable)
      this.#links?.draw({
        ...shared,
        colors: linkColors.map((part) => part * Math.min(1, thinning)),
      })
    }
    const colors = colorNames.flatMap((name) => blendable(palette.collections[name]))
    this.#dots?.draw({ ...shared, growth: [frame.growth], colors })
  }

  close() {
    this.#stop.abort()
    // A window has few of these contexts, and would wait for the garbage collector to give it back.
    this.#gl.getExtension('WEBGL_lose_context')?.loseContext()
  }

  #begin() {
    const gl = this.#gl
    gl.enable(gl.BLEND)
    gl.blendFunc(gl.ONE, gl.ONE_MINUS_SRC_ALPHA)
    this.#links = new Mesh(gl, gl.TRIANGLES, linkShaders, { ends: 4, corner: 1, color: 1 })
    this.#dots = new Mesh(gl, gl.POINTS, dotShaders, { place: 2, radii: 2, color: 1 })
    this.refill()
  }
}

const colorNames = collectionColorSchema.options

/** Two triangles; 0 and 1 stand at the source, 2 and 3 at the target. */
const linkCorners = [0, 1, 2, 2, 1, 3]

const toPixels = `
uniform vec2 view;
uniform vec4 frame;
vec2 toPixels(vec2 point) {
  return frame.xy + vec2(point.x, -point.y) * frame.z;
}
vec4 toView(vec2 pixel) {
  return vec4(pixel.x / view.x * 2.0 - 1.0, 1.0 - pixel.y / view.y * 2.0, 0.0, 1.0);
}`

const linkShaders = {
  vertex: `#version 300 es
in vec4 ends;
in float corner;
in float color;
uniform vec4 colors[2];
out vec4 ink;
out float side;
${toPixels}
void main() {
  vec2 from = toPixels(ends.xy);
  vec2 to = toPixels(ends.zw);
  vec2 along = normalize(to - from + vec2(1e-6, 0.0));
  side = mod(corner, 2.0) < 0.5 ? -1.0 : 1.0;
  gl_Position = toView((corner < 1.5 ? from : to) + vec2(-along.y, along.x) * side);
  ink = colors[int(color)];
}`,
  fragment: `#version 300 es
precision mediump float;
in vec4 ink;
in float side;
out vec4 pixel;
void main() {
  pixel = ink * min(1.0, 1.5 - 1.5 * abs(side));
}`,
}

const dotShaders = {
  vertex: `#version 300 es
in vec2 place;
in vec2 radii;
in float color;
uniform float growth;
uniform vec4 colors[${colorNames.length}];
out vec4 ink;
out float radius;
${toPixels}
void main() {
  radius = min(radii.x * growth, radii.y) * frame.w;
  gl_Position = toView(toPixels(place));
  gl_PointSize = 2.0 * radius + 2.0;
  // Where dots lie close together, they shine through each other.
  ink = colors[int(color)] * 0.78;
}`,
  fragment: `#version 300 es
precision mediump float;
in vec4 ink;
in float radius;
out vec4 pixel;
void main() {
  float distance = length(gl_PointCoord - 0.5) * (2.0 * radius + 2.0);
  pixel = ink * clamp(radius + 0.5 - distance, 0.0, 1.0);
}`,
}

/** A list of vertices on the graphics card, and the program that draws it. */
class Mesh {
  #gl: WebGL2RenderingContext
  #mode: number
  #program: WebGLProgram
  #layout: WebGLVertexArrayObject
  #buffer: WebGLBuffer
  #vertexSize: number
  #count = 0

  constructor(
    gl: WebGL2RenderingContext,
    mode: number,
    shaders: { vertex: string; fragment: string },
    attributes: Record<string, number>,
  ) {
    this.#gl = gl
    this.#mode = mode
    this.#program = buildProgram(gl, shaders)
    this.#layout = gl.createVertexArray()
    this.#buffer = gl.createBuffer()
    gl.bindVertexArray(this.#layout)
    gl.bindBuffer(gl.ARRAY_BUFFER, this.#buffer)
    this.#vertexSize = Object.values(attributes).reduce((sum, size) => sum + size, 0)
    const stride = 4 * this.#vertexSize
    let offset = 0
    for (const [name, size] of Object.entries(attributes)) {
      const location = gl.getAttribLocation(this.#program, name)
      gl.enableVertexAttribArray(location)
      gl.vertexAttribPointer(location, size, gl.FLOAT, false, stride, offset)
      offset += 4 * size
    }
  }

  fill(vertices: Float32Array) {
    const gl = this.#gl
    gl.bindBuffer(gl.ARRAY_BUFFER, this.#buffer)
    gl.bufferData(gl.ARRAY_BUFFER, vertices, gl.DYNAMIC_DRAW)
    this.#count = vertices.length / this.#vertexSize
  }

  draw(uniforms: Record<string, number[]>) {
    const gl = this.#gl
    // biome-ignore lint/correctness/useHookAtTopLevel: a function of the graphics card, no hook
    gl.useProgram(this.#program)
    for (const [name, values] of Object.entries(uniforms)) {
      const location = gl.getUniformLocation(this.#program, name)
      if (values.length === 1) gl.uniform1fv(location, values)
      else if (values.length === 2) gl.uniform2fv(location, values)
      else gl.uniform4fv(location, values)
    }
    gl.bindVertexArray(this.#layout)
    gl.drawArrays(this.#mode, 0, this.#count)
  }
}

function buildProgram(gl: WebGL2RenderingContext, shaders: { vertex: string; fragment: string }) {
  const program = gl.createProgram()
  for (const [type, source] of [
    [gl.VERTEX_SHADER, shaders.vertex],
    [gl.FRAGMENT_SHADER, shaders.fragment],
  ] as const) {
    const shader = gl.createShader(type)!
    gl.shaderSource(shader, source)
    gl.compileShader(shader)
    gl.attachShader(program, shader)
  }
  gl.linkProgram(program)
  if (!gl.getProgramParameter(program, gl.LINK_STATUS) && !gl.isContextLost())
    throw new Error(`The graphics program of the map is refused: ${gl.getProgramInfoLog(program)}`)
  return program
}

/** A computed CSS colour as the card blends it: each part already times the opacity. */
function blendable(color: string) {
  const [red = 0, green = 0, blue = 0, alpha = 1] = (color.match(/[\d.]+/g) ?? []).map(Number)
  return [red / 255, green / 255, blue / 255, 1].map((part) => part * alpha)
}
