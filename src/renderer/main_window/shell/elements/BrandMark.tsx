/** The application's sign, in the colour of the text around it. */
export function BrandMark({ size = 28 }: { size?: number }) {
  return (
    <svg width={size} height={size} viewBox="96 124 320 292" aria-hidden="true">
      <path
        fill="currentColor"
        d="M112 140H400C400 190 362 218 312 218H292V330C292 372 266 396 220 400V218H200C150 218 112 190 112 140Z"
      />
    </svg>
  )
}
