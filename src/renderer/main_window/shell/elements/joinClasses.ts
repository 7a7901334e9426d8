/** The class names that are given, as the `className` attribute wants them. */
export function joinClasses(...names: (string | false | null | undefined)[]) {
  return names.filter(Boolean).join(' ')
}
