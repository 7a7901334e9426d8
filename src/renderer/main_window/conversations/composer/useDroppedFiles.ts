import { type DragEvent, useState } from 'react'
import { useConversations } from '../ConversationController.ts'

/** Files can be dropped on an element with these handlers. */
export function useDroppedFiles() {
  const { message } = useConversations()
  const [isDragging, setDragging] = useState(false)

  const drag = (event: DragEvent) => {
    // The field takes a dragged text by itself.
    if (!event.dataTransfer.types.includes('Files')) return
    event.preventDefault()
    setDragging(true)
  }
  const leave = ({ currentTarget, relatedTarget }: DragEvent) => {
    if (!currentTarget.contains(relatedTarget as Node | null)) setDragging(false)
  }
  const drop = (event: DragEvent) => {
    setDragging(false)
    const files = [...event.dataTransfer.files]
    if (files.length === 0) return
    event.preventDefault()
    void message.attachFiles(files)
  }
  return {
    isDragging,
    dropping: { onDragEnter: drag, onDragOver: drag, onDragLeave: leave, onDrop: drop },
  }
}
