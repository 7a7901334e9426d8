/*
 * Describes a tray icon as an object on the message bus and turns a PNG file into the pixels that
 * it hands out. The constructor fills the fields, and the table given to `configureMembers` tells
 * the library which of them can be read and as what type. A field and its signature therefore have
 * to change together.
 */
import { readFile } from 'node:fs/promises'
import { PNG } from 'pngjs'
import { DBusInterface } from './DBusInterface.ts'

/** Width, height and the pixels as the desktop wants them: alpha, red, green, blue. */
type Pixmap = [width: number, height: number, pixels: Buffer]

interface Facts {
  title: string
  icon: Pixmap
  menuPath: string
  open: () => void
}

/** The icon itself, as the desktop reads and presses it. */
export class TrayItem extends DBusInterface {
  Category = 'ApplicationStatus'
  Status = 'Active'
  ItemIsMenu = false
  Id: string
  Title: string
  ToolTip: [iconName: string, icons: Pixmap[], title: string, text: string]
  IconName = ''
  IconPixmap: Pixmap[]
  Menu: string
  #open: () => void

  constructor({ title, icon, menuPath, open }: Facts) {
    super('org.kde.StatusNotifierItem')
    this.Id = title
    this.Title = title
    this.ToolTip = ['', [], title, '']
    this.IconPixmap = [icon]
    this.Menu = menuPath
    this.#open = open
  }

  /**
   * The signature announces two integers with each press; opening has no use for them.
   */
  Activate() {
    this.#open()
  }
}

TrayItem.configureMembers({
  properties: {
    Category: { signature: 's', access: 'read' },
    Status: { signature: 's', access: 'read' },
    ItemIsMenu: { signature: 'b', access: 'read' },
    Id: { signature: 's', access: 'read' },
    Title: { signature: 's', access: 'read' },
    ToolTip: { signature: '(sa(iiay)ss)', access: 'read' },
    IconName: { signature: 's', access: 'read' },
    IconPixmap: { signature: 'a(iiay)', access: 'read' },
    Menu: { signature: 'o', access: 'read' },
  },
  methods: {
    Activate: { inSignature: 'ii' },
  },
})

export async function readPixmap(file: string): Promise<Pixmap> {
  const { width, height, data } = PNG.sync.read(await readFile(file))
  const pixels = Buffer.alloc(data.length)
  for (let at = 0; at < data.length; at += 4) {
    // The decoder gives red, green, blue, alpha. The colours move one byte on and alpha goes in
    // front, so 11 15 10 FF becomes FF 11 15 10.
    data.copy(pixels, at + 1, at, at + 3)
    pixels[at] = data[at + 3]!
  }
  return [width, height, pixels]
}
