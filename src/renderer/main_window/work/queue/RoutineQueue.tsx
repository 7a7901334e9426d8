export function RoutineQueue({ onOpenRun }: { onOpenRun: (id: string) => void }) {
  return (
    <button type="button" onClick={() => onOpenRun('')}>
      x
    </button>
  )
}
