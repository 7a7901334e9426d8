/**
 * The maker's web domain, its www host and the host of its online service: the only places that
 * an announcement may link to. These reserved names lead nowhere; a release puts its own here.
 */
export const makerHosts: readonly string[] = [
  'tavrin.example',
  'www.tavrin.example',
  'service.tavrin.example',
]
