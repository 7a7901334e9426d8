/** The bundler puts the file beside the page, and answers where. */
declare module '*?url' {
  const url: string
  export default url
}
