/*
 * Holds the application's choices for its pages as plain fields, which are read at the moment of
 * use. A setter replaces the former value whole, so headers from an earlier call don't stay.
 */
import type {
  DesktopSession,
  PermissionRequest,
  PreviewRequest,
  PreviewResponse,
} from '../Desktop.ts'

/** What holds for every page of the application. */
export class Session implements DesktopSession {
  responseHeaders: Record<string, string> = {}
  /**
   * Until a handler is set, permission is refused.
   */
  allowPermission: (request: PermissionRequest) => boolean = () => false
  previewHandler: ((request: PreviewRequest) => Promise<PreviewResponse>) | undefined

  setResponseHeaders(headers: Record<string, string>) {
    this.responseHeaders = headers
  }

  setPermissionHandler(allow: (request: PermissionRequest) => boolean) {
    this.allowPermission = allow
  }

  handlePreviews(handler: (request: PreviewRequest) => Promise<PreviewResponse>) {
    this.previewHandler = handler
  }
}
