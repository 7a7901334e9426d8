/** Line drawings on a field of 24 by 24. */
const drawings = {
  folder:
    'M3 7.5A2.5 2.5 0 0 1 5.5 5h3.6l2.4 2.5h7A2.5 2.5 0 0 1 21 10v6.5a2.5 2.5 0 0 1-2.5 2.5h-13A2.5 2.5 0 0 1 3 16.5z',
  file: 'M14 3H7.5A1.5 1.5 0 0 0 6 4.5v15A1.5 1.5 0 0 0 7.5 21h9a1.5 1.5 0 0 0 1.5-1.5V7zM14 3v4h4',
  newFolder:
    'M3 7.5A2.5 2.5 0 0 1 5.5 5h3.6l2.4 2.5h7A2.5 2.5 0 0 1 21 10v6.5a2.5 2.5 0 0 1-2.5 2.5h-13A2.5 2.5 0 0 1 3 16.5zM12 10.5v5M9.5 13h5',
  info: 'M12 3a9 9 0 1 0 0 18 9 9 0 0 0 0-18zM12 11v5.5M12 7.5v.1',
  warning: 'M12 4 2.8 19.5h18.4zM12 10v4.5M12 17v.1',
  error: 'M12 3a9 9 0 1 0 0 18 9 9 0 0 0 0-18zM12 7.5v5.5M12 16.3v.1',
}

/**
 * Elements made without this namespace would be unknown HTML elements and draw nothing.
 */
const svg = 'http://www.w3.org/2000/svg'

/**
 * The drawing scales with `size`, its lines too: at 18 a stroke of 1.8 becomes 1.8 × 18 / 24 =
 * 1.35 pixels wide. It takes the text colour around it, and screen readers skip it.
 */
export function icon(name: keyof typeof drawings, size = 18) {
  const drawing = document.createElementNS(svg, 'svg')
  const line = document.createElementNS(svg, 'path')
  const attributes = {
    viewBox: '0 0 24 24',
    width: size,
    height: size,
    fill: 'none',
    stroke: 'currentColor',
    'stroke-width': 1.8,
    'stroke-linecap': 'round',
    'stroke-linejoin': 'round',
    'aria-hidden': true,
  }
  // Set as attributes, because SVG properties such as `viewBox` and `width` are read-only objects
  // that take no plain text or number.
  for (const [key, value] of Object.entries(attributes)) drawing.setAttribute(key, String(value))
  line.setAttribute('d', drawings[name])
  drawing.append(line)
  return drawing
}
