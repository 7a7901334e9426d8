/**
 * A Windows program without what signing changes: its checksum and its certificate. Fails for a file
 * that is no such program, or that holds anything a signature would not cover.
 */
export function signingInvariantImage(file: Buffer) {
  const require = (holds: boolean, message: string) => {
    if (!holds) throw new Error(message)
  }
  // The length is tested first, so that a short file fails with this message and not with a range
  // error from the read.
  require(file.length >= 64 && file.readUInt16LE(0) === 0x5a4d, 'Expected a PE executable.')
  const header = file.readUInt32LE(60)
  require(header + 24 <= file.length && file.readUInt32LE(header) === 0x4550, 'Invalid PE header.')

  const optional = header + 24
  const sections = optional + file.readUInt16LE(header + 20)
  // The last field read below ends 112 + 32 + 8 = 152 bytes into this header, so a shorter one
  // would let those reads run into the sections.
  require(sections - optional >= 152 && sections <= file.length, 'Invalid PE optional header.')
  require(file.readUInt16LE(optional) === 0x20b, 'Release media requires PE32+ executables.')
  require(file.readUInt32LE(optional + 108) >= 5, 'Missing PE data directories.')

  const sectionsEnd = sections + 40 * file.readUInt16LE(header + 6)
  require(sectionsEnd <= file.length, 'Invalid PE sections.')
  let dataEnd = Math.max(sectionsEnd, file.readUInt32LE(optional + 60))
  for (let section = sections; section < sectionsEnd; section += 40) {
    const end = file.readUInt32LE(section + 20) + file.readUInt32LE(section + 16)
    dataEnd = Math.max(dataEnd, end)
  }
  require(dataEnd <= file.length, 'Truncated PE section data.')

  const directory = optional + 112 + 32
  const certificate = file.readUInt32LE(directory)
  const size = file.readUInt32LE(directory + 4)
  const isUnsigned = certificate === 0 && size === 0
  // A certificate at 4096 of 1200 bytes fits only a file of exactly 5296; one byte more after it
  // is refused.
  const isLast = certificate >= dataEnd && certificate + size === file.length
  require(isUnsigned ||
    (isLast &&
      certificate > 0 &&
      certificate % 8 === 0 &&
      size >= 8), 'Invalid PE certificate table.')

  const imageLength = isUnsigned ? file.length : certificate
  // Zeros fill the last 8-byte step: 1001 unsigned bytes become 1008, which equals the image of a
  // signed copy whose certificate begins at 1008.
  const image = Buffer.alloc(Math.ceil(imageLength / 8) * 8)
  file.copy(image, 0, 0, imageLength)
  // Blanked in the copy alone; the caller's buffer stays as it was.
  image.fill(0, optional + 64, optional + 68)
  image.fill(0, directory, directory + 8)
  return image
}
