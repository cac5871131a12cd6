/*
 * Checks three parts of the call media code without a real connection or camera: the statistics
 * line, the reading of an SDP answer, and the switch between cameras. Statistics come from a
 * made-up report whose counters grow evenly with time, and cameras from a fake `navigator` that
 * refuses a second open device.
 */
import { expect, test, vi } from "vitest"
import { callStatsLine, flipCamera, hasSendrecvVideo } from "./call-media.ts"

test("the line about the link counts from the sample before", () => {
  // Counters are totals since the start, as in a real report, so the numbers in the line must come
  // from the difference of two reports.
  const report = (seconds: number) =>
    new Map(
      [
        { id: "way", type: "candidate-pair", nominated: true, state: "succeeded", currentRoundTripTime: 0.0421 },
        { id: "vp8", type: "codec", mimeType: "video/VP8" },
        {
          id: "out",
          type: "outbound-rtp",
          kind: "video",
          codecId: "vp8",
          bytesSent: 125_000 * seconds,
          frameWidth: 640,
          frameHeight: 360,
          framesPerSecond: 24.6,
          qualityLimitationReason: "cpu",
        },
        { id: "in", type: "inbound-rtp", kind: "video", bytesReceived: 0 },
        {
          id: "voice",
          type: "inbound-rtp",
          kind: "audio",
          bytesReceived: 1000 * seconds,
          packetsLost: 5 * seconds,
          packetsReceived: 45 * seconds,
        },
      ].map((stat) => [stat.id, stat]),
    ) as unknown as RTCStatsReport
  const first = callStatsLine(report(1), new Map(), 1)
  // With no sample before, rate and loss are unknown. 0.0421 s rounds to 42 ms and 24.6 frames to
  // 25; the incoming video has no bytes yet and is left out.
  expect(first.line).toBe("q:rtt=42 aIn=?% vOut=VP8 640x360@25 ?k(cpu)")
  // Between seconds 1 and 3 come 250,000 bytes, so 2,000,000 bits in 2 s, or 1000k. Of 100 new
  // voice packets 10 are lost: 10%.
  expect(callStatsLine(report(3), first.next, 2).line).toBe("q:rtt=42 aIn=10% vOut=VP8 640x360@25 1000k(cpu)")
})

// In the second row "sendrecv" belongs to the section after the video; in the third, port 0 means
// the video was refused. The audio section put before each row has "sendrecv" too and must not
// count.
test.for([
  ["m=video 9 UDP\r\na=sendrecv\r\n", true],
  ["m=video 9 UDP\r\na=recvonly\r\nm=application 9\r\na=sendrecv\r\n", false],
  ["m=video 0 UDP\r\na=sendrecv\r\n", false],
  ["", false],
] as const)("an answer with %j takes a picture: %s", ([video, takes]) => {
  expect(hasSendrecvVideo(`v=0\r\nm=audio 9 UDP\r\na=sendrecv\r\n${video}`)).toBe(takes)
})

/** Each camera by its id; what can't look the way it is asked to is refused, or ignores it. */
function fakeCameras(ids: string[], open: (wanted: { facing?: string; id?: string }) => string) {
  const makeTrack = (deviceId: string) => ({
    enabled: true,
    readyState: "live",
    label: "",
    // Neither a facing nor a label is given, so `facingOf` takes the first camera for one at the
    // front and the flip asks for the back.
    getSettings: () => ({ deviceId }),
    stop() {
      this.readyState = "ended"
    },
  })
  const opened: ReturnType<typeof makeTrack>[] = []
  const openTrack = (deviceId: string) => {
    // Many phones open one camera at a time.
    if (opened.some(({ readyState }) => readyState === "live")) throw new Error("busy")
    opened.push(makeTrack(deviceId))
    return opened.at(-1)!
  }
  const mediaDevices = {
    enumerateDevices: async () => ids.map((deviceId) => ({ kind: "videoinput", deviceId })),
    async getUserMedia({ video }: { video: { facingMode?: { exact: string }; deviceId?: { exact: string } } }) {
      // `open` plays the phone: from the wish it names the camera that opens, or throws.
      const track = openTrack(open({ facing: video.facingMode?.exact, id: video.deviceId?.exact }))
      return { getVideoTracks: () => [track] }
    },
  }
  vi.stubGlobal("navigator", { mediaDevices })
  return { opened, openTrack }
}

const refuse = () => {
  throw new Error("no such camera")
}

// Each row ends one step further down the fallbacks. In the third, the wish for the back brings
// "a" again, which is stopped, and the next id after "a" is "b". In the last, a single camera
// leaves no next one, so "a" is opened again by its id.
test.for([
  ["the one that looks the other way", ["a", "b", "c"], ({ facing, id }) => (facing ? "c" : id!), "c"],
  ["the next one where none tells its way", ["a", "b"], ({ id }) => id ?? refuse(), "b"],
  ["the next one where the wish is ignored", ["a", "b"], ({ id }) => id ?? "a", "b"],
  ["the same one where there is no other", ["a"], ({ id }) => id ?? "a", "a"],
] as [string, string[], Parameters<typeof fakeCameras>[1], string][])(
  "a flipped camera is %s, and only that one stays on",
  async ([, ids, open, expected]) => {
    const { opened, openTrack } = fakeCameras(ids, open)
    const before = openTrack("a")
    const flipped = await flipCamera(before as unknown as MediaStreamTrack)
    expect(flipped.getSettings().deviceId).toBe(expected)
    // Fails if the old camera, or one opened on the way and turned down, was left running.
    expect(opened.filter(({ readyState }) => readyState === "live")).toEqual([flipped])
    vi.unstubAllGlobals()
  },
)
