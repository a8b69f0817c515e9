/** Whether the user may enter a room's page. The join gate with its prompts takes this place. */
export async function gateRoomEntry(_roomId: number, _password: string): Promise<boolean> {
  return true
}
