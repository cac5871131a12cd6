/*
 * Makes a short fake webcam film from one still picture and launches Chromium with it as the
 * camera, permission prompts answered by the browser itself. The picture is shrunk, turned and
 * padded to the frame size, and one greyscale frame is written twice.
 */
import { writeFileSync } from "node:fs"
import { join } from "node:path"
import { type Browser, chromium } from "playwright"
import sharp from "sharp"
import { findChromium } from "../../scripts/chromium.mjs"

const WIDTH = 640
const HEIGHT = 480

/** Its camera sees the picture, held a little askew. The film is read when the browser starts. */
export async function openWithCamera(picture: Buffer, folder: string): Promise<Browser> {
  const seen = await sharp(picture)
    .resize(330)
    .rotate(9, { background: "#8d8d8d" })
    .resize(WIDTH, HEIGHT, { fit: "contain", background: "#8d8d8d" })
    .flatten()
    .greyscale()
    .raw()
    .toBuffer()
  // At 4:2:0 the two colour planes together take 640 × 480 / 2 = 153600 bytes; 128 means no tint.
  const noColour = Buffer.alloc((WIDTH * HEIGHT) / 2, 128)
  const frame = [Buffer.from("FRAME\n"), seen, noColour]
  const film = join(folder, "camera.y4m")
  writeFileSync(
    film,
    Buffer.concat([Buffer.from(`YUV4MPEG2 W${WIDTH} H${HEIGHT} F5:1 Ip A1:1 C420jpeg\n`), ...frame, ...frame]),
  )
  return chromium.launch({
    executablePath: findChromium(),
    args: [
      "--use-fake-device-for-media-stream",
      "--use-fake-ui-for-media-stream",
      `--use-file-for-fake-video-capture=${film}`,
    ],
  })
}
