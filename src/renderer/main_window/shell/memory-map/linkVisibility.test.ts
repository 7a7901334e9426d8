/*
 * Runs linkVisibility as a table: one link from a to b, seen under different modes, selections,
 * hovers and neighbourhoods. Each case names only what differs from the resting view.
 */
import { expect, test } from 'vitest'
import { type LinkView, linkVisibility } from './linkVisibility.ts'

/**
 * Nothing selected, hovered or focused, and seen from afar: the state in which auto mode hides a
 * link.
 */
const view: LinkView = {
  linkMode: 'auto',
  selectedId: null,
  hoveredId: null,
  focus: null,
  isDetailed: false,
}

// The cases fix which rule wins. In auto mode the hovered document goes before the selected one,
// in selected mode it is the reverse. A neighbourhood without one of the ends hides even a link of
// the selected document, and off hides everything. Set('abc') holds the three ids a, b and c,
// since a string is split into its characters.
test.each<{ name: string; of: Partial<LinkView>; seen: string }>([
  { name: 'from afar', of: {}, seen: 'hidden' },
  { name: 'in detail', of: { isDetailed: true }, seen: 'shown' },
  { name: 'of the selected document', of: { selectedId: 'a' }, seen: 'active' },
  {
    name: 'of another than the selected one',
    of: { selectedId: 'c', isDetailed: true },
    seen: 'hidden',
  },
  {
    name: 'under the pointer, whatever is selected',
    of: { selectedId: 'c', hoveredId: 'b' },
    seen: 'active',
  },
  {
    name: 'selected only',
    of: { linkMode: 'selected', selectedId: 'c', hoveredId: 'b' },
    seen: 'hidden',
  },
  {
    name: 'selected only, with nothing selected',
    of: { linkMode: 'selected', hoveredId: 'b' },
    seen: 'active',
  },
  {
    name: 'selected only, in detail',
    of: { linkMode: 'selected', isDetailed: true },
    seen: 'hidden',
  },
  { name: 'all', of: { linkMode: 'all', selectedId: 'c' }, seen: 'shown' },
  { name: 'off', of: { linkMode: 'off', selectedId: 'a', focus: new Set('ab') }, seen: 'hidden' },
  { name: 'within a neighbourhood', of: { selectedId: 'c', focus: new Set('abc') }, seen: 'shown' },
  { name: 'out of a neighbourhood', of: { selectedId: 'a', focus: new Set('ac') }, seen: 'hidden' },
])('a link $name is $seen', ({ of, seen }) => {
  // The case is spread last, so its values replace those of the resting view.
  expect(linkVisibility({ source: 'a', target: 'b' }, { ...view, ...of })).toBe(seen)
})
